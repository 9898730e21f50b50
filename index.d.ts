// Written by tools/types from the headers under src/. Don't edit it.
//
// A method that fails gives false or null, and LastErrorText says why. One that gives bytes always gives a Buffer: ask
// LastMethodSuccess. docs/classes.md tells what is common to all classes.
/// <reference types="node" />
export {};

/** What all classes have. */
declare abstract class TolvaneObject {
  /** Whether the last call succeeded: the way to ask after methods that give a `Buffer` or nothing. */
  LastMethodSuccess: boolean;
}

/** What classes have that tell why a call has failed. */
declare abstract class LoggingObject extends TolvaneObject {
  /** A file to which the logs of all calls are appended; empty: none. */
  DebugLogFilePath: string;
  /** The log of the last call, as HTML. */
  readonly LastErrorHtml: string;
  /** The log of the last call, as text: the reason of a failure stands in its innermost part. Read it at once. */
  readonly LastErrorText: string;
  /** The log of the last call, as XML. */
  readonly LastErrorXml: string;
  /** Adds details to the logs of all calls from now on. */
  VerboseLogging: boolean;
  /** The version of this module. */
  readonly Version: string;
  /** Writes the log of the last call to a file, as XML. */
  SaveLastError(path: string): boolean;
}

/** What classes have whose long calls report progress. The functions serve blocking calls, not tasks. */
declare abstract class ReportingObject extends LoggingObject {
  /** Called every `HeartbeatMs` milliseconds during long calls; to return true aborts. */
  AbortCheck: (() => boolean | void) | undefined;
  /** Called during long calls with the part that is done, from 0 to `PercentDoneScale`; to return true aborts. */
  PercentDone: ((percent: number) => boolean | void) | undefined;
  /** Called during long calls with what happens: a name, such as that of an event, and a value. */
  ProgressInfo: ((name: string, value: string) => void) | undefined;
}

export class Asn extends LoggingObject {
  BoolValue: boolean;
  readonly Constructed: boolean;
  ContentStr: string;
  IntValue: number;
  readonly NumSubItems: number;
  readonly Tag: string;
  readonly TagValue: number;
  AppendBigInt(encoded: string, encoding: string): boolean;
  AppendBits(encoded: string, encoding: string): boolean;
  AppendBool(value: boolean): boolean;
  AppendContextConstructed(tag: number): boolean;
  AppendContextPrimitive(tag: number, encoded: string, encoding: string): boolean;
  AppendInt(value: number): boolean;
  AppendNull(): boolean;
  AppendOctets(encoded: string, encoding: string): boolean;
  AppendOid(oid: string): boolean;
  AppendSequence(): boolean;
  AppendSequence2(): boolean;
  AppendSequenceR(): Asn | null;
  AppendSet(): boolean;
  AppendSet2(): boolean;
  AppendSetR(): Asn | null;
  AppendString(type: string, text: string): boolean;
  AppendTime(format: string, time: string): boolean;
  AsnToXml(): string | null;
  DeleteSubItem(index: number): boolean;
  GetBinaryDer(): Buffer;
  GetEncodedContent(encoding: string): string | null;
  GetEncodedDer(encoding: string): string | null;
  GetLastSubItem(): Asn | null;
  GetSubItem(index: number): Asn | null;
  LoadAsnXml(text: string): boolean;
  LoadBd(der: BinData): boolean;
  LoadBinary(der: ArrayBufferView): boolean;
  LoadBinaryFile(path: string): boolean;
  LoadEncoded(encoded: string, encoding: string): boolean;
  SetEncodedContent(encoded: string, encoding: string): boolean;
  WriteBd(out: BinData): boolean;
  WriteBinaryDer(path: string): boolean;
}

/** Reads and writes news feeds in the form Atom. An object stands for a feed or an entry. */
export class Atom extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  readonly AbortCurrent: boolean;
  /** The number of entries. */
  readonly NumEntries: number;
  /** Adds an element with a text, and gives its index or -1. */
  AddElement(tag: string, value: string): number;
  /** Adds an element with a date such as `Tue, 20 Jan 2026 10:00:00 GMT`, and gives its index or -1. */
  AddElementDateStr(tag: string, date: string): number;
  /** Adds an element with a date, and gives its index or -1. */
  AddElementDt(tag: string, time: QxDateTime): number;
  /** Adds an element with HTML, and gives its index or -1. */
  AddElementHtml(tag: string, html: string): number;
  /** Adds an element with XHTML, and gives its index or -1. */
  AddElementXHtml(tag: string, xhtml: string): number;
  /** Adds an element with XML, and gives its index or -1. */
  AddElementXml(tag: string, xml: string): number;
  /** Adds an entry from its XML. */
  AddEntry(xml: string): void;
  /** Adds a link. */
  AddLink(rel: string, href: string, title: string, type: string): void;
  /** Adds a person, with the tag `author` or `contributor`. */
  AddPerson(tag: string, name: string, uri: string, email: string): void;
  /** Removes an element by its tag and index. */
  DeleteElement(tag: string, index: number): void;
  /** Removes an attribute of an element. */
  DeleteElementAttr(tag: string, index: number, name: string): void;
  /** Removes a person by tag and index. */
  DeletePerson(tag: string, index: number): void;
  /** Fetches a feed. The call also succeeds when something else came: look at `NumEntries`. */
  DownloadAtom(url: string): boolean;
  /** `DownloadAtom` as a task. `GetResultBool()` of the task gives the result. */
  DownloadAtomAsync(url: string): Task;
  /** The text of an element by its tag and index. */
  GetElement(tag: string, index: number): string | null;
  /** An attribute of an element. */
  GetElementAttr(tag: string, index: number, name: string): string | null;
  /** The number of elements with that tag. */
  GetElementCount(tag: string): number;
  /** The date in an element, as text. */
  GetElementDateStr(tag: string, index: number): string | null;
  /** The date in an element, or the time now when it has none. */
  GetElementDt(tag: string, index: number): QxDateTime | null;
  /** An entry by its index. */
  GetEntry(index: number): Atom | null;
  /** The URL of the first link of that kind, such as `self`. */
  GetLinkHref(rel: string): string | null;
  /** The `name`, `uri` or `email` of a person. */
  GetPersonInfo(tag: string, index: number, childTag: string): string | null;
  /** An attribute of the feed's first element. */
  GetTopAttr(name: string): string | null;
  /** Whether there is an element with that tag. */
  HasElement(tag: string): boolean;
  /** Reads a feed from a text. A short one such as `feed.xml` names a file. */
  LoadXml(xml: string): boolean;
  /** Begins an empty entry. */
  NewEntry(): void;
  /** Begins an empty feed. */
  NewFeed(): void;
  /** Sets an attribute of an element. */
  SetElementAttr(tag: string, index: number, name: string, value: string): void;
  /** Sets an attribute of the feed's first element. */
  SetTopAttr(name: string, value: string): void;
  /** The feed as XML. */
  ToXmlString(): string | null;
  /** Changes the text of an element. One that is not there is made, if its index is 0. */
  UpdateElement(tag: string, index: number, value: string): void;
  /** Changes the date in an element. */
  UpdateElementDateStr(tag: string, index: number, date: string): void;
  /** Changes the date in an element. */
  UpdateElementDt(tag: string, index: number, time: QxDateTime): void;
  /** Changes the HTML in an element. */
  UpdateElementHtml(tag: string, index: number, html: string): void;
  /** Changes the XHTML in an element. */
  UpdateElementXHtml(tag: string, index: number, xhtml: string): void;
  /** Changes the XML in an element. */
  UpdateElementXml(tag: string, index: number, xml: string): void;
  /** Changes a person, if there is one with that index. */
  UpdatePerson(tag: string, index: number, name: string, uri: string, email: string): void;
}

export class AuthAws extends LoggingObject {
  AccessKey: string;
  CanonicalizedResourceV2: string;
  PrecomputedMd5: string;
  PrecomputedSha256: string;
  Region: string;
  SecretKey: string;
  ServiceName: string;
  SignatureVersion: number;
}

/** Access tokens for a program that signs in to a directory with a secret of its own. */
export class AuthAzureAD extends ReportingObject {
  /** The token to send to services. */
  AccessToken: string;
  /** The id of your program in the directory. */
  ClientId: string;
  /** The secret of your program. */
  ClientSecret: string;
  /** Seconds until the token ends; 0 without one. */
  readonly NumSecondsRemaining: number;
  /** The resource that the token is for. */
  Resource: string;
  /** The id of the directory. */
  TenantId: string;
  /** Whether the last request has brought a token. */
  readonly Valid: boolean;
  /** Asks for a token over a socket that is connected to the token service. */
  ObtainAccessToken(connection: Socket): boolean;
  /** `ObtainAccessToken` as a task. `GetResultBool()` of the task gives the result. */
  ObtainAccessTokenAsync(connection: Socket): Task;
}

export class AuthAzureSAS extends LoggingObject {
  AccessKey: string;
  StringToSign: string;
  Clear(): void;
  GenerateToken(): string | null;
  SetNonTokenParam(name: string, value: string): boolean;
  SetTokenParam(name: string, tokenField: string, value: string): boolean;
}

export class AuthAzureStorage extends LoggingObject {
  AccessKey: string;
  Account: string;
  Scheme: string;
  Service: string;
  XMsVersion: string;
}

/** Access tokens for a service account of Google's cloud. */
export class AuthGoogle extends ReportingObject {
  /** The token to send to services. */
  AccessToken: string;
  /** The address of the service account, if the JSON key doesn't tell it. */
  EmailAddress: string;
  /** How long the token shall live, up to 3600 seconds. */
  ExpireNumSeconds: number;
  /** When the token begins, in seconds since 1970; 0: now. */
  Iat: number;
  /** The text of the account's JSON key file. */
  JsonKey: string;
  /** Seconds until the token ends; 0 without one. */
  readonly NumSecondsRemaining: number;
  /** What the token shall allow. */
  Scope: string;
  /** The user to act for; empty: none. */
  SubEmailAddress: string;
  /** Whether the last request has brought a token. */
  readonly Valid: boolean;
  /** The key that `SetP12` got. */
  GetP12(): Pfx | null;
  /** Asks for a token over a socket that is connected to the token service. */
  ObtainAccessToken(connection: Socket): boolean;
  /** `ObtainAccessToken` as a task. `GetResultBool()` of the task gives the result. */
  ObtainAccessTokenAsync(connection: Socket): Task;
  /** The account's key as a `Pfx`. It needs the `EmailAddress`, too. */
  SetP12(key: Pfx): boolean;
}

export class AuthUtil extends LoggingObject {
  WalmartSignature(requestUrl: string, consumerId: string, privateKeyPem: string, requestMethod: string): string | null;
}

export class BinData extends TolvaneObject {
  readonly NumBytes: number;
  AppendBd(other: BinData): boolean;
  AppendBinary(bytes: ArrayBufferView): boolean;
  AppendBom(charset: string): boolean;
  AppendByte(value: number): boolean;
  AppendEncoded(encoded: string, encoding: string): boolean;
  AppendEncodedSb(encoded: StringBuilder, encoding: string): boolean;
  AppendInt2(value: number, littleEndian: boolean): boolean;
  AppendInt4(value: number, littleEndian: boolean): boolean;
  AppendSb(text: StringBuilder, charset: string): boolean;
  AppendString(text: string, charset: string): boolean;
  Clear(): boolean;
  ContentsEqual(other: BinData): boolean;
  GetBinary(): Buffer;
  GetBinaryChunk(offset: number, numBytes: number): Buffer;
  GetEncoded(encoding: string): string | null;
  GetEncodedChunk(offset: number, numBytes: number, encoding: string): string | null;
  GetEncodedSb(encoding: string, out: StringBuilder): boolean;
  GetString(charset: string): string | null;
  LoadBinary(bytes: ArrayBufferView): boolean;
  LoadEncoded(encoded: string, encoding: string): boolean;
  LoadFile(path: string): boolean;
  RemoveChunk(offset: number, numBytes: number): boolean;
  SecureClear(): boolean;
  WriteFile(path: string): boolean;
}

/** Tells whether an e-mail is a bounce, and of what kind. */
export class Bounce extends LoggingObject {
  /** The address that the bounce speaks of. */
  readonly BounceAddress: string;
  /** The text that told the kind. */
  readonly BounceData: string;
  /**
   * 0 no bounce, 1 hard (never deliverable), 2 soft (try later), 3 and 4 of open kind, 5 sender blocked, 6
   * automatic answer, 7 still trying, 8 subscribes, 9 unsubscribes, 10 virus, 11 suspected, 12 challenge, 13 new
   * address, 14 delivered, 15 complaint.
   */
  readonly BounceType: number;
  /** Examines an e-mail. */
  ExamineEmail(email: Email): boolean;
  /** Examines an e-mail in a file. */
  ExamineEml(path: string): boolean;
  /** Examines an e-mail given as MIME text. */
  ExamineMime(mime: string): boolean;
}

export class Bz2 extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  CompressFile(inPath: string, outPath: string): boolean;
  /** `CompressFile` as a task. `GetResultBool()` of the task gives the result. */
  CompressFileAsync(inPath: string, outPath: string): Task;
  CompressFileToMem(inPath: string): Buffer;
  /** `CompressFileToMem` as a task. `GetResultBytes()` of the task gives the result. */
  CompressFileToMemAsync(inPath: string): Task;
  CompressMemory(in_: ArrayBufferView): Buffer;
  /** `CompressMemory` as a task. `GetResultBytes()` of the task gives the result. */
  CompressMemoryAsync(in_: ArrayBufferView): Task;
  CompressMemToFile(in_: ArrayBufferView, outPath: string): boolean;
  /** `CompressMemToFile` as a task. `GetResultBool()` of the task gives the result. */
  CompressMemToFileAsync(in_: ArrayBufferView, outPath: string): Task;
  UncompressFile(inPath: string, outPath: string): boolean;
  /** `UncompressFile` as a task. `GetResultBool()` of the task gives the result. */
  UncompressFileAsync(inPath: string, outPath: string): Task;
  UncompressFileToMem(inPath: string): Buffer;
  /** `UncompressFileToMem` as a task. `GetResultBytes()` of the task gives the result. */
  UncompressFileToMemAsync(inPath: string): Task;
  UncompressMemory(in_: ArrayBufferView): Buffer;
  /** `UncompressMemory` as a task. `GetResultBytes()` of the task gives the result. */
  UncompressMemoryAsync(in_: ArrayBufferView): Task;
  UncompressMemToFile(in_: ArrayBufferView, outPath: string): boolean;
  /** `UncompressMemToFile` as a task. `GetResultBool()` of the task gives the result. */
  UncompressMemToFileAsync(in_: ArrayBufferView, outPath: string): Task;
}

/** Files with expiry dates, under keys such as URLs, in one or more folders. */
export class Cache extends LoggingObject {
  /** The ETag of the item that was fetched last. */
  readonly LastEtagFetched: string;
  /** When the item that was fetched last expires. */
  readonly LastExpirationFetchedStr: string;
  /** Whether the item that was fetched last is out of date. */
  readonly LastHitExpired: boolean;
  /** The key of the item that was fetched last; empty when the fetch failed. */
  readonly LastKeyFetched: string;
  /** How deep the numbered folders below a root go: 0 to 2 levels. */
  Level: number;
  /** The number of folders that `AddRoot` has added. */
  readonly NumRoots: number;
  /** Adds a folder. With several, the files are spread over them. */
  AddRoot(directory: string): void;
  /** Deletes all items and gives their number. */
  DeleteAll(): number;
  /** Deletes the items that are out of date and gives their number. */
  DeleteAllExpired(): number;
  /** Deletes an item. */
  DeleteFromCache(key: string): boolean;
  /** Deletes the items that were last changed before a time, and gives their number. */
  DeleteOlderDt(time: QxDateTime): number;
  /** The same as `DeleteOlderDt`, with a time such as `Tue, 20 Jan 2026 10:00:00 GMT`. */
  DeleteOlderStr(time: string): number;
  /** The bytes of an item, also when it is out of date: `LastHitExpired` tells. */
  FetchFromCache(key: string): Buffer;
  /** The text of an item, also when it is out of date: `LastHitExpired` tells. */
  FetchText(key: string): string | null;
  /** The ETag of an item. */
  GetEtag(key: string): string | null;
  /** When an item expires. */
  GetExpirationDt(key: string): QxDateTime | null;
  /** When an item expires, as text. */
  GetExpirationStr(key: string): string | null;
  /** The path of the file for a key, whether there is one or not. */
  GetFilename(key: string): string | null;
  /** The path of a root folder by its index. */
  GetRoot(index: number): string | null;
  /** Whether there is an item for the key. */
  IsCached(key: string): boolean;
  /** Stores a text that expires at a time. */
  SaveTextDt(key: string, expires: QxDateTime, etag: string, text: string): boolean;
  /** Stores a text that never expires. */
  SaveTextNoExpire(key: string, etag: string, text: string): boolean;
  /** Stores a text that expires at a time such as `Tue, 20 Jan 2026 10:00:00 GMT`. */
  SaveTextStr(key: string, expires: string, etag: string, text: string): boolean;
  /** Stores bytes that expire at a time. */
  SaveToCacheDt(key: string, expires: QxDateTime, etag: string, bytes: ArrayBufferView): boolean;
  /** Stores bytes that never expire. */
  SaveToCacheNoExpire(key: string, etag: string, bytes: ArrayBufferView): boolean;
  /** Stores bytes that expire at a time such as `Tue, 20 Jan 2026 10:00:00 GMT`. */
  SaveToCacheStr(key: string, expires: string, etag: string, bytes: ArrayBufferView): boolean;
  /** Changes when an item expires. */
  UpdateExpirationDt(key: string, expires: QxDateTime): boolean;
  /** Changes when an item expires, with a time as text. */
  UpdateExpirationStr(key: string, expires: string): boolean;
}

export class Cert extends LoggingObject {
  readonly AuthorityKeyId: string;
  readonly CertVersion: number;
  readonly Expired: boolean;
  readonly ForClientAuthentication: boolean;
  readonly ForCodeSigning: boolean;
  readonly ForSecureEmail: boolean;
  readonly ForServerAuthentication: boolean;
  readonly ForTimeStamping: boolean;
  readonly IntendedKeyUsage: number;
  readonly IsRoot: boolean;
  readonly IssuerC: string;
  readonly IssuerCN: string;
  readonly IssuerDN: string;
  readonly IssuerE: string;
  readonly IssuerL: string;
  readonly IssuerO: string;
  readonly IssuerOU: string;
  readonly IssuerS: string;
  readonly OcspUrl: string;
  readonly Revoked: boolean;
  readonly Rfc822Name: string;
  readonly SelfSigned: boolean;
  readonly SerialDecimal: string;
  readonly SerialNumber: string;
  readonly Sha1Thumbprint: string;
  readonly SignatureVerified: boolean;
  readonly SubjectC: string;
  readonly SubjectCN: string;
  readonly SubjectDN: string;
  readonly SubjectE: string;
  readonly SubjectKeyId: string;
  readonly SubjectL: string;
  readonly SubjectO: string;
  readonly SubjectOU: string;
  readonly SubjectS: string;
  readonly TrustedRoot: boolean;
  readonly ValidFromStr: string;
  readonly ValidToStr: string;
  ExportCertDer(): Buffer;
  ExportCertDerBd(out: BinData): boolean;
  ExportCertDerFile(path: string): boolean;
  ExportCertPem(): string | null;
  ExportCertPemFile(path: string): boolean;
  ExportCertXml(): string | null;
  ExportPrivateKey(): PrivateKey | null;
  ExportPublicKey(): PublicKey | null;
  ExportToPfxBd(password: string, includeCertChain: boolean, out: BinData): boolean;
  ExportToPfxData(password: string, includeCertChain: boolean): Buffer;
  ExportToPfxFile(path: string, password: string, includeCertChain: boolean): boolean;
  FindIssuer(): Cert | null;
  GetCertChain(): CertChain | null;
  GetEncoded(): string | null;
  GetExtensionAsXml(oid: string): string | null;
  GetPrivateKeyPem(): string | null;
  GetSpkiFingerprint(hashAlg: string, encoding: string): string | null;
  GetValidFromDt(): QxDateTime | null;
  GetValidToDt(): QxDateTime | null;
  HashOf(part: string, hashAlg: string, encoding: string): string | null;
  HasPrivateKey(): boolean;
  LoadByCommonName(commonName: string): boolean;
  LoadByEmailAddress(emailAddress: string): boolean;
  LoadByIssuerAndSerialNumber(issuerCN: string, serialNumber: string): boolean;
  LoadFromBase64(text: string): boolean;
  LoadFromBd(bytes: BinData): boolean;
  LoadFromBinary(bytes: ArrayBufferView): boolean;
  LoadFromFile(path: string): boolean;
  LoadFromSmartcard(preferredCsp: string): boolean;
  LoadPem(text: string): boolean;
  LoadPfxBd(bytes: BinData, password: string): boolean;
  LoadPfxData(bytes: ArrayBufferView, password: string): boolean;
  LoadPfxFile(path: string, password: string): boolean;
  /** Takes over the object that a finished task has made; `LastMethodSuccess` stays false. */
  LoadTaskResult(task: Task): void;
  PemFileToDerFile(pemPath: string, derPath: string): boolean;
  SaveToFile(path: string): boolean;
  SetFromEncoded(text: string): boolean;
  SetPrivateKey(key: PrivateKey): boolean;
  SetPrivateKeyPem(pem: string): boolean;
  UseCertVault(vault: XmlCertVault): boolean;
  VerifySignature(): boolean;
  X509PKIPathv1(): string | null;
}

export class CertChain extends LoggingObject {
  readonly NumCerts: number;
  readonly NumExpiredCerts: number;
  readonly ReachesRoot: boolean;
  GetCert(index: number): Cert | null;
  IsRootTrusted(roots: TrustedRoots): boolean;
  LoadX5C(json: JsonObject): boolean;
  VerifyCertSignatures(): boolean;
}

export class CertStore extends LoggingObject {
  readonly NumCertificates: number;
  FindCertByRfc822Name(address: string): Cert | null;
  FindCertBySerial(serialNumber: string): Cert | null;
  FindCertBySha1Thumbprint(thumbprint: string): Cert | null;
  FindCertBySubject(anyPart: string): Cert | null;
  FindCertBySubjectCN(commonName: string): Cert | null;
  FindCertBySubjectE(address: string): Cert | null;
  FindCertBySubjectO(organization: string): Cert | null;
  GetCertificate(index: number): Cert | null;
  LoadPemFile(path: string): boolean;
  LoadPemStr(text: string): boolean;
  LoadPfxData(bytes: ArrayBufferView, password: string): boolean;
  LoadPfxFile(path: string, password: string): boolean;
}

export class Charset extends LoggingObject {
  AltToCharset: string;
  ErrorAction: number;
  FromCharset: string;
  readonly LastInputAsHex: string;
  readonly LastInputAsQP: string;
  readonly LastOutputAsHex: string;
  readonly LastOutputAsQP: string;
  SaveLast: boolean;
  ToCharset: string;
  CharsetToCodePage(name: string): number;
  CodePageToCharset(codePage: number): string | null;
  ConvertData(bytes: ArrayBufferView): Buffer;
  ConvertFile(inPath: string, outPath: string): boolean;
  ConvertFileNoPreamble(inPath: string, outPath: string): boolean;
  ConvertFromUnicode(text: string): Buffer;
  ConvertFromUtf16(bytes: ArrayBufferView): Buffer;
  ConvertHtml(html: ArrayBufferView): Buffer;
  ConvertHtmlFile(inPath: string, outPath: string): boolean;
  ConvertToUnicode(bytes: ArrayBufferView): string | null;
  ConvertToUtf16(bytes: ArrayBufferView): Buffer;
  EntityEncodeDec(text: string): string | null;
  EntityEncodeHex(text: string): string | null;
  GetHtmlCharset(html: ArrayBufferView): string | null;
  GetHtmlFileCharset(path: string): string | null;
  HtmlDecodeToStr(text: string): string | null;
  HtmlEntityDecode(html: ArrayBufferView): Buffer;
  HtmlEntityDecodeFile(inPath: string, outPath: string): boolean;
  LowerCase(text: string): string | null;
  ReadFile(path: string): Buffer;
  ReadFileToString(path: string, charset: string): string | null;
  SetErrorBytes(bytes: ArrayBufferView): void;
  SetErrorString(text: string, charset: string): void;
  UpperCase(text: string): string | null;
  UrlDecodeStr(text: string): string | null;
  VerifyData(charset: string, bytes: ArrayBufferView): boolean;
  VerifyFile(charset: string, path: string): boolean;
  WriteFile(path: string, bytes: ArrayBufferView): boolean;
  WriteStringToFile(text: string, path: string, charset: string): boolean;
}

export class Compression extends ReportingObject {
  Algorithm: string;
  Charset: string;
  DeflateLevel: number;
  EncodingMode: string;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  BeginCompressBytes(in_: ArrayBufferView): Buffer;
  /** `BeginCompressBytes` as a task. `GetResultBytes()` of the task gives the result. */
  BeginCompressBytesAsync(in_: ArrayBufferView): Task;
  BeginCompressBytesENC(in_: ArrayBufferView): string | null;
  /** `BeginCompressBytesENC` as a task. `GetResultString()` of the task gives the result. */
  BeginCompressBytesENCAsync(in_: ArrayBufferView): Task;
  BeginCompressString(in_: string): Buffer;
  /** `BeginCompressString` as a task. `GetResultBytes()` of the task gives the result. */
  BeginCompressStringAsync(in_: string): Task;
  BeginCompressStringENC(in_: string): string | null;
  /** `BeginCompressStringENC` as a task. `GetResultString()` of the task gives the result. */
  BeginCompressStringENCAsync(in_: string): Task;
  BeginDecompressBytes(in_: ArrayBufferView): Buffer;
  /** `BeginDecompressBytes` as a task. `GetResultBytes()` of the task gives the result. */
  BeginDecompressBytesAsync(in_: ArrayBufferView): Task;
  BeginDecompressBytesENC(in_: string): Buffer;
  /** `BeginDecompressBytesENC` as a task. `GetResultBytes()` of the task gives the result. */
  BeginDecompressBytesENCAsync(in_: string): Task;
  BeginDecompressString(in_: ArrayBufferView): string | null;
  /** `BeginDecompressString` as a task. `GetResultString()` of the task gives the result. */
  BeginDecompressStringAsync(in_: ArrayBufferView): Task;
  BeginDecompressStringENC(in_: string): string | null;
  /** `BeginDecompressStringENC` as a task. `GetResultString()` of the task gives the result. */
  BeginDecompressStringENCAsync(in_: string): Task;
  CompressBd(data: BinData): boolean;
  /** `CompressBd` as a task. `GetResultBool()` of the task gives the result. */
  CompressBdAsync(data: BinData): Task;
  CompressBytes(in_: ArrayBufferView): Buffer;
  /** `CompressBytes` as a task. `GetResultBytes()` of the task gives the result. */
  CompressBytesAsync(in_: ArrayBufferView): Task;
  CompressBytesENC(in_: ArrayBufferView): string | null;
  /** `CompressBytesENC` as a task. `GetResultString()` of the task gives the result. */
  CompressBytesENCAsync(in_: ArrayBufferView): Task;
  CompressFile(inPath: string, outPath: string): boolean;
  /** `CompressFile` as a task. `GetResultBool()` of the task gives the result. */
  CompressFileAsync(inPath: string, outPath: string): Task;
  CompressSb(in_: StringBuilder, out: BinData): boolean;
  /** `CompressSb` as a task. `GetResultBool()` of the task gives the result. */
  CompressSbAsync(in_: StringBuilder, out: BinData): Task;
  CompressStream(stream: Stream): boolean;
  /** `CompressStream` as a task. `GetResultBool()` of the task gives the result. */
  CompressStreamAsync(stream: Stream): Task;
  CompressString(in_: string): Buffer;
  /** `CompressString` as a task. `GetResultBytes()` of the task gives the result. */
  CompressStringAsync(in_: string): Task;
  CompressStringENC(in_: string): string | null;
  /** `CompressStringENC` as a task. `GetResultString()` of the task gives the result. */
  CompressStringENCAsync(in_: string): Task;
  DecompressBd(data: BinData): boolean;
  /** `DecompressBd` as a task. `GetResultBool()` of the task gives the result. */
  DecompressBdAsync(data: BinData): Task;
  DecompressBytes(in_: ArrayBufferView): Buffer;
  /** `DecompressBytes` as a task. `GetResultBytes()` of the task gives the result. */
  DecompressBytesAsync(in_: ArrayBufferView): Task;
  DecompressBytesENC(in_: string): Buffer;
  /** `DecompressBytesENC` as a task. `GetResultBytes()` of the task gives the result. */
  DecompressBytesENCAsync(in_: string): Task;
  DecompressFile(inPath: string, outPath: string): boolean;
  /** `DecompressFile` as a task. `GetResultBool()` of the task gives the result. */
  DecompressFileAsync(inPath: string, outPath: string): Task;
  DecompressSb(in_: BinData, out: StringBuilder): boolean;
  /** `DecompressSb` as a task. `GetResultBool()` of the task gives the result. */
  DecompressSbAsync(in_: BinData, out: StringBuilder): Task;
  DecompressStream(stream: Stream): boolean;
  /** `DecompressStream` as a task. `GetResultBool()` of the task gives the result. */
  DecompressStreamAsync(stream: Stream): Task;
  DecompressString(in_: ArrayBufferView): string | null;
  /** `DecompressString` as a task. `GetResultString()` of the task gives the result. */
  DecompressStringAsync(in_: ArrayBufferView): Task;
  DecompressStringENC(in_: string): string | null;
  /** `DecompressStringENC` as a task. `GetResultString()` of the task gives the result. */
  DecompressStringENCAsync(in_: string): Task;
  EndCompressBytes(): Buffer;
  /** `EndCompressBytes` as a task. `GetResultBytes()` of the task gives the result. */
  EndCompressBytesAsync(): Task;
  EndCompressBytesENC(): string | null;
  /** `EndCompressBytesENC` as a task. `GetResultString()` of the task gives the result. */
  EndCompressBytesENCAsync(): Task;
  EndCompressString(): Buffer;
  /** `EndCompressString` as a task. `GetResultBytes()` of the task gives the result. */
  EndCompressStringAsync(): Task;
  EndCompressStringENC(): string | null;
  /** `EndCompressStringENC` as a task. `GetResultString()` of the task gives the result. */
  EndCompressStringENCAsync(): Task;
  EndDecompressBytes(): Buffer;
  /** `EndDecompressBytes` as a task. `GetResultBytes()` of the task gives the result. */
  EndDecompressBytesAsync(): Task;
  EndDecompressBytesENC(): Buffer;
  /** `EndDecompressBytesENC` as a task. `GetResultBytes()` of the task gives the result. */
  EndDecompressBytesENCAsync(): Task;
  EndDecompressString(): string | null;
  /** `EndDecompressString` as a task. `GetResultString()` of the task gives the result. */
  EndDecompressStringAsync(): Task;
  EndDecompressStringENC(): string | null;
  /** `EndDecompressStringENC` as a task. `GetResultString()` of the task gives the result. */
  EndDecompressStringENCAsync(): Task;
  MoreCompressBytes(in_: ArrayBufferView): Buffer;
  /** `MoreCompressBytes` as a task. `GetResultBytes()` of the task gives the result. */
  MoreCompressBytesAsync(in_: ArrayBufferView): Task;
  MoreCompressBytesENC(in_: ArrayBufferView): string | null;
  /** `MoreCompressBytesENC` as a task. `GetResultString()` of the task gives the result. */
  MoreCompressBytesENCAsync(in_: ArrayBufferView): Task;
  MoreCompressString(in_: string): Buffer;
  /** `MoreCompressString` as a task. `GetResultBytes()` of the task gives the result. */
  MoreCompressStringAsync(in_: string): Task;
  MoreCompressStringENC(in_: string): string | null;
  /** `MoreCompressStringENC` as a task. `GetResultString()` of the task gives the result. */
  MoreCompressStringENCAsync(in_: string): Task;
  MoreDecompressBytes(in_: ArrayBufferView): Buffer;
  /** `MoreDecompressBytes` as a task. `GetResultBytes()` of the task gives the result. */
  MoreDecompressBytesAsync(in_: ArrayBufferView): Task;
  MoreDecompressBytesENC(in_: string): Buffer;
  /** `MoreDecompressBytesENC` as a task. `GetResultBytes()` of the task gives the result. */
  MoreDecompressBytesENCAsync(in_: string): Task;
  MoreDecompressString(in_: ArrayBufferView): string | null;
  /** `MoreDecompressString` as a task. `GetResultString()` of the task gives the result. */
  MoreDecompressStringAsync(in_: ArrayBufferView): Task;
  MoreDecompressStringENC(in_: string): string | null;
  /** `MoreDecompressStringENC` as a task. `GetResultString()` of the task gives the result. */
  MoreDecompressStringENCAsync(in_: string): Task;
}

export class Crypt2 extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  BCryptWorkFactor: number;
  readonly BlockSize: number;
  CadesEnabled: boolean;
  CadesSigPolicyHash: string;
  CadesSigPolicyId: string;
  CadesSigPolicyUri: string;
  Charset: string;
  CipherMode: string;
  CryptAlgorithm: string;
  EncodingMode: string;
  FirstChunk: boolean;
  HashAlgorithm: string;
  HavalRounds: number;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  IncludeCertChain: boolean;
  InitialCount: number;
  IterationCount: number;
  IV: Buffer;
  KeyLength: number;
  LastChunk: boolean;
  MacAlgorithm: string;
  /** How many certificates have signed. */
  readonly NumSignerCerts: number;
  OaepHash: string;
  OaepMgfHash: string;
  OaepPadding: boolean;
  PaddingScheme: number;
  PbesAlgorithm: string;
  PbesPassword: string;
  Pkcs7CryptAlg: string;
  Rc2EffectiveKeyLength: number;
  Salt: Buffer;
  SecretKey: Buffer;
  SigningAlg: string;
  SigningAttributes: string;
  UuFilename: string;
  UuMode: string;
  AddEncryptCert(cert: Cert): void;
  AddPfxSourceData(pfx: ArrayBufferView, password: string): boolean;
  AddPfxSourceFile(path: string, password: string): boolean;
  AesKeyUnwrap(kek: string, wrapped: string, encoding: string): string | null;
  AesKeyWrap(kek: string, keyData: string, encoding: string): string | null;
  BCryptHash(password: string): string | null;
  BCryptVerify(password: string, hash: string): boolean;
  BytesToString(data: ArrayBufferView, charset: string): string | null;
  ByteSwap4321(data: ArrayBufferView): Buffer;
  ClearEncryptCerts(): void;
  CompressBytes(data: ArrayBufferView): Buffer;
  CompressBytesENC(data: ArrayBufferView): string | null;
  CompressString(text: string): Buffer;
  CompressStringENC(text: string): string | null;
  CrcBytes(algorithm: string, data: ArrayBufferView): number;
  CrcFile(algorithm: string, path: string): number;
  /** `CrcFile` as a task. `GetResultInt()` of the task gives the result. */
  CrcFileAsync(algorithm: string, path: string): Task;
  CreateDetachedSignature(inPath: string, signaturePath: string): boolean;
  CreateP7M(inPath: string, outPath: string): boolean;
  CreateP7S(inPath: string, signaturePath: string): boolean;
  Decode(text: string, encoding: string): Buffer;
  DecodeString(text: string, charset: string, encoding: string): string;
  DecryptBd(data: BinData): boolean;
  DecryptBytes(data: ArrayBufferView): Buffer;
  DecryptBytesENC(data: string): Buffer;
  DecryptEncoded(data: string): string | null;
  DecryptSb(data: BinData, out: StringBuilder): boolean;
  DecryptSecureENC(data: string, out: SecureString): boolean;
  DecryptStream(stream: Stream): boolean;
  /** `DecryptStream` as a task. `GetResultBool()` of the task gives the result. */
  DecryptStreamAsync(stream: Stream): Task;
  DecryptString(data: ArrayBufferView): string | null;
  DecryptStringENC(data: string): string | null;
  Encode(data: ArrayBufferView, encoding: string): string | null;
  EncodeInt(value: number, numBytes: number, littleEndian: boolean, encoding: string): string | null;
  EncodeString(text: string, charset: string, encoding: string): string;
  EncryptBd(data: BinData): boolean;
  EncryptBytes(data: ArrayBufferView): Buffer;
  EncryptBytesENC(data: ArrayBufferView): string | null;
  EncryptEncoded(data: string): string | null;
  EncryptSb(text: StringBuilder, out: BinData): boolean;
  EncryptSecureENC(text: SecureString): string | null;
  EncryptStream(stream: Stream): boolean;
  /** `EncryptStream` as a task. `GetResultBool()` of the task gives the result. */
  EncryptStreamAsync(stream: Stream): Task;
  EncryptString(text: string): Buffer;
  EncryptStringENC(text: string): string | null;
  GenEncodedSecretKey(password: string, encoding: string): string | null;
  GenerateSecretKey(password: string): Buffer;
  GenerateUuid(): string | null;
  GenRandomBytesENC(count: number): string | null;
  GetDecryptCert(): Cert | null;
  GetEncodedAad(encoding: string): string | null;
  GetEncodedAuthTag(encoding: string): string | null;
  GetEncodedIV(encoding: string): string | null;
  GetEncodedKey(encoding: string): string | null;
  GetEncodedSalt(encoding: string): string | null;
  GetLastCert(): Cert | null;
  GetSignatureSigningTimeStr(index: number): string | null;
  GetSignedAttributes(index: number, signature: BinData, out: StringBuilder): boolean;
  GetSignerCert(index: number): Cert | null;
  GetSignerCertChain(index: number): CertChain | null;
  HashBdENC(data: BinData): string | null;
  HashBeginBytes(data: ArrayBufferView): boolean;
  HashBeginString(text: string): boolean;
  HashBytes(data: ArrayBufferView): Buffer;
  HashBytesENC(data: ArrayBufferView): string | null;
  HashFile(path: string): Buffer;
  /** `HashFile` as a task. `GetResultBytes()` of the task gives the result. */
  HashFileAsync(path: string): Task;
  HashFileENC(path: string): string | null;
  /** `HashFileENC` as a task. `GetResultString()` of the task gives the result. */
  HashFileENCAsync(path: string): Task;
  HashFinal(): Buffer;
  HashFinalENC(): string | null;
  HashMoreBytes(data: ArrayBufferView): boolean;
  HashMoreString(text: string): boolean;
  HashString(text: string): Buffer;
  HashStringENC(text: string): string | null;
  HasSignatureSigningTime(index: number): boolean;
  Hotp(secret: string, secretEncoding: string, counterHex: string, digits: number, offset: number, hashName: string): string | null;
  InflateBytes(data: ArrayBufferView): Buffer;
  InflateBytesENC(data: string): Buffer;
  InflateString(data: ArrayBufferView): string | null;
  InflateStringENC(data: string): string | null;
  /** Details about the last call as JSON, where it has some. */
  LastJsonData(): JsonObject | null;
  MacBdENC(data: BinData): string | null;
  MacBytes(data: ArrayBufferView): Buffer;
  MacBytesENC(data: ArrayBufferView): string | null;
  MacString(text: string): Buffer;
  MacStringENC(text: string): string | null;
  MySqlAesDecrypt(hex: string, key: string): string | null;
  MySqlAesEncrypt(text: string, key: string): string | null;
  OpaqueSignBd(data: BinData): boolean;
  OpaqueSignBytes(data: ArrayBufferView): Buffer;
  OpaqueSignBytesENC(data: ArrayBufferView): string | null;
  OpaqueSignString(text: string): Buffer;
  OpaqueSignStringENC(text: string): string | null;
  OpaqueVerifyBd(data: BinData): boolean;
  OpaqueVerifyBytes(signedData: ArrayBufferView): Buffer;
  OpaqueVerifyBytesENC(signedData: string): Buffer;
  OpaqueVerifyString(signedData: ArrayBufferView): string | null;
  OpaqueVerifyStringENC(signedData: string): string | null;
  Pbkdf1(password: string, form: string, hashName: string, salt: string, rounds: number, keyBits: number, encoding: string): string | null;
  Pbkdf2(password: string, form: string, hashName: string, salt: string, rounds: number, keyBits: number, encoding: string): string | null;
  Pkcs7ExtractDigest(index: number, signature: string): string | null;
  QxDecryptFile(inPath: string, outPath: string): boolean;
  /** `QxDecryptFile` as a task. `GetResultBool()` of the task gives the result. */
  QxDecryptFileAsync(inPath: string, outPath: string): Task;
  QxEncryptFile(inPath: string, outPath: string): boolean;
  /** `QxEncryptFile` as a task. `GetResultBool()` of the task gives the result. */
  QxEncryptFileAsync(inPath: string, outPath: string): Task;
  RandomizeIV(): void;
  RandomizeKey(): void;
  ReadFile(path: string): Buffer;
  ReEncode(text: string, fromEncoding: string, toEncoding: string): string | null;
  SetDecryptCert(cert: Cert): boolean;
  SetDecryptCert2(cert: Cert, key: PrivateKey): boolean;
  SetEncodedAad(aad: string, encoding: string): boolean;
  SetEncodedAuthTag(tag: string, encoding: string): boolean;
  SetEncodedIV(iv: string, encoding: string): void;
  SetEncodedKey(key: string, encoding: string): void;
  SetEncodedSalt(salt: string, encoding: string): void;
  SetEncryptCert(cert: Cert): boolean;
  SetMacKeyBytes(key: ArrayBufferView): boolean;
  SetMacKeyEncoded(key: string, encoding: string): boolean;
  SetMacKeyString(key: string): boolean;
  SetSecretKeyViaPassword(password: string): void;
  SetSigningCert(cert: Cert): boolean;
  SetSigningCert2(cert: Cert, key: PrivateKey): boolean;
  SetVerifyCert(cert: Cert): boolean;
  SignBdENC(data: BinData): string | null;
  SignBytes(data: ArrayBufferView): Buffer;
  SignBytesENC(data: ArrayBufferView): string | null;
  SignSbENC(text: StringBuilder): string | null;
  SignString(text: string): Buffer;
  SignStringENC(text: string): string | null;
  StringToBytes(text: string, charset: string): Buffer;
  Totp(secret: string, secretEncoding: string, startTime: string, now: string, stepSeconds: number, digits: number, offset: number, hashName: string): string | null;
  TrimEndingWith(text: string, ending: string): string | null;
  UseCertVault(vault: XmlCertVault): boolean;
  VerifyBdENC(data: BinData, signature: string): boolean;
  VerifyBytes(data: ArrayBufferView, signature: ArrayBufferView): boolean;
  VerifyBytesENC(data: ArrayBufferView, signature: string): boolean;
  VerifyDetachedSignature(dataPath: string, signaturePath: string): boolean;
  VerifyP7M(signedPath: string, outPath: string): boolean;
  VerifyP7S(dataPath: string, signaturePath: string): boolean;
  VerifySbENC(text: StringBuilder, signature: string): boolean;
  VerifyString(text: string, signature: ArrayBufferView): boolean;
  VerifyStringENC(text: string, signature: string): boolean;
  WriteFile(path: string, bytes: ArrayBufferView): boolean;
}

export class Csr extends LoggingObject {
  CommonName: string;
  Company: string;
  CompanyDivision: string;
  Country: string;
  EmailAddress: string;
  Locality: string;
  State: string;
  GenCsrBd(key: PrivateKey, out: BinData): boolean;
  GenCsrPem(key: PrivateKey): string | null;
  GetPublicKey(out: PublicKey): boolean;
  GetSubjectField(oid: string): string | null;
  LoadCsrPem(pem: string): boolean;
  SetSubjectField(oid: string, value: string, asnType: string): boolean;
}

export class Csv extends LoggingObject {
  AutoTrim: boolean;
  Crlf: boolean;
  Delimiter: string;
  EnableQuotes: boolean;
  EscapeBackslash: boolean;
  HasColumnNames: boolean;
  readonly NumColumns: number;
  readonly NumRows: number;
  DeleteColumn(column: number): boolean;
  DeleteColumnByName(columnName: string): boolean;
  DeleteRow(row: number): boolean;
  GetCell(row: number, column: number): string | null;
  GetCellByName(row: number, columnName: string): string | null;
  GetColumnName(column: number): string | null;
  GetIndex(columnName: string): number;
  GetNumCols(row: number): number;
  LoadFile(path: string): boolean;
  LoadFile2(path: string, charset: string): boolean;
  LoadFromString(text: string): boolean;
  RowMatches(row: number, pattern: string, caseSensitive: boolean): boolean;
  SaveFile(path: string): boolean;
  SaveFile2(path: string, charset: string): boolean;
  SaveToString(): string | null;
  SetCell(row: number, column: number, content: string): boolean;
  SetCellByName(row: number, columnName: string, content: string): boolean;
  SetColumnName(column: number, columnName: string): boolean;
  SortByColumn(columnName: string, ascending: boolean, caseSensitive: boolean): boolean;
}

export class Dh extends LoggingObject {
  readonly G: number;
  readonly P: string;
  CreateE(bits: number): string | null;
  FindK(peerE: string): string | null;
  GenPG(bits: number, generator: number): boolean;
  SetPG(prime: string, generator: number): boolean;
  UseKnownPrime(index: number): void;
}

export class DirTree extends LoggingObject {
  BaseDir: string;
  readonly DoneIterating: boolean;
  readonly FileSize32: number;
  readonly FileSize64: number;
  readonly FullPath: string;
  readonly FullUncPath: string;
  readonly IsDirectory: boolean;
  Recurse: boolean;
  readonly RelativePath: string;
  AdvancePosition(): boolean;
  BeginIterate(): boolean;
}

/**
 * Signs e-mails for a domain and checks such signatures: DKIM, and the older DomainKeys. Sign last: each change
 * afterwards breaks the signature.
 */
export class Dkim extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /** `rsa-sha256` or `rsa-sha1`. */
  DkimAlg: string;
  /** Signs only so many bytes of the body; 0: all. */
  DkimBodyLengthCount: number;
  /** `relaxed`, which survives small changes on the way, or `simple`. */
  DkimCanon: string;
  /** The domain that signs. */
  DkimDomain: string;
  /** The header fields to sign, with ":" between them. */
  DkimHeaders: string;
  /** The name under which the domain publishes the key. */
  DkimSelector: string;
  /** Always `rsa-sha1`. */
  DomainKeyAlg: string;
  /** `nofws`, which survives small changes on the way, or `simple`. */
  DomainKeyCanon: string;
  /** The domain that signs with DomainKeys. */
  DomainKeyDomain: string;
  /** The header fields to sign with DomainKeys, with ":" between them. */
  DomainKeyHeaders: string;
  /** The name under which the domain publishes the key for DomainKeys. */
  DomainKeySelector: string;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** What the last check found, as JSON. */
  readonly VerifyInfo: string;
  /** Replaces a message by the signed one. */
  DkimSign(message: BinData): boolean;
  /** Checks a signature by its index, 0 for the topmost. */
  DkimVerify(index: number, message: BinData): boolean;
  /** Replaces a message by one signed with DomainKeys. */
  DomainKeySign(message: BinData): boolean;
  /** Checks a DomainKeys signature by its index. */
  DomainKeyVerify(index: number, message: BinData): boolean;
  /** A key for checks, in place of the one that the domain publishes. */
  LoadPublicKey(selector: string, domain: string, key: string): boolean;
  /** A key for checks from a file, in place of the one that the domain publishes. */
  LoadPublicKeyFile(selector: string, domain: string, path: string): boolean;
  /** The number of DKIM signatures. */
  NumDkimSigs(message: BinData): number;
  /** The number of DomainKeys signatures. */
  NumDomainKeySigs(message: BinData): number;
  /** Fetches the key that a domain publishes, for later checks. */
  PrefetchPublicKey(selector: string, domain: string): boolean;
  /** `PrefetchPublicKey` as a task. `GetResultBool()` of the task gives the result. */
  PrefetchPublicKeyAsync(selector: string, domain: string): Task;
  /** The key that signs. */
  SetDkimPrivateKey(key: PrivateKey): boolean;
  /** The key that signs with DomainKeys. */
  SetDomainKeyPrivateKey(key: PrivateKey): boolean;
}

export class Dsa extends LoggingObject {
  GroupSize: number;
  Hash: Buffer;
  readonly HexG: string;
  readonly HexP: string;
  readonly HexQ: string;
  readonly HexX: string;
  readonly HexY: string;
  Signature: Buffer;
  FromDer(der: ArrayBufferView): boolean;
  FromDerFile(path: string): boolean;
  FromEncryptedPem(password: string, pem: string): boolean;
  FromPem(pem: string): boolean;
  FromPublicDer(der: ArrayBufferView): boolean;
  FromPublicDerFile(path: string): boolean;
  FromPublicPem(pem: string): boolean;
  FromXml(xml: string): boolean;
  GenKey(bits: number): boolean;
  GenKeyFromParamsDer(der: ArrayBufferView): boolean;
  GenKeyFromParamsDerFile(path: string): boolean;
  GenKeyFromParamsPem(pem: string): boolean;
  GenKeyFromParamsPemFile(path: string): boolean;
  GetEncodedHash(encoding: string): string | null;
  GetEncodedSignature(encoding: string): string | null;
  LoadText(path: string): string | null;
  SaveText(text: string, path: string): boolean;
  SetEncodedHash(encoding: string, text: string): boolean;
  SetEncodedSignature(encoding: string, text: string): boolean;
  SetEncodedSignatureRS(encoding: string, r: string, s: string): boolean;
  SetKeyExplicit(groupBytes: number, p: string, q: string, g: string, x: string): boolean;
  SetPubKeyExplicit(groupBytes: number, p: string, q: string, g: string, y: string): boolean;
  SignHash(): boolean;
  ToDer(): Buffer;
  ToDerFile(path: string): boolean;
  ToEncryptedPem(password: string): string | null;
  ToPem(): string | null;
  ToPublicDer(): Buffer;
  ToPublicDerFile(path: string): boolean;
  ToPublicPem(): string | null;
  ToXml(publicOnly: boolean): string | null;
  Verify(): boolean;
  VerifyKey(): boolean;
}

export class DtObj extends LoggingObject {
  Day: number;
  Hour: number;
  Minute: number;
  Month: number;
  Second: number;
  StructTmMonth: number;
  StructTmYear: number;
  Utc: boolean;
  Year: number;
  DeSerialize(text: string): void;
  Serialize(): string | null;
}

export class Ecc extends LoggingObject {
  GenEccKey(curveName: string, prng: Prng): PrivateKey | null;
  GenEccKey2(curveName: string, encodedK: string, encoding: string): PrivateKey | null;
  SharedSecretENC(privateKey: PrivateKey, publicKey: PublicKey, encoding: string): string | null;
  SignHashENC(encodedHash: string, encoding: string, key: PrivateKey, prng: Prng): string | null;
  VerifyHashENC(encodedHash: string, encodedSignature: string, encoding: string, key: PublicKey): number;
}

/**
 * An e-mail: header, recipients, text and HTML bodies, pictures, attachments, signatures. `MailMan` and `Imap` send
 * and fetch it.
 */
export class Email extends LoggingObject {
  /** The HTML body if there is one, else the text. */
  Body: string;
  /** Where mail that could not be delivered goes back to; empty: to the sender. */
  BounceAddress: string;
  /** The charset in which the e-mail is written. Non-ASCII texts choose one by themselves. */
  Charset: string;
  /** Whether all that was encrypted in the received e-mail could be decrypted. */
  readonly Decrypted: boolean;
  /** The date in UTC, such as `Tue, 20 Jan 2026 10:00:00 GMT`. */
  EmailDateStr: string;
  /** The subject of the certificate for which the received e-mail was encrypted. */
  readonly EncryptedBy: string;
  /** A file with addresses, one a line: `MailMan` sends the e-mail to each of them. */
  FileDistList: string;
  /** The sender, such as `Ann <ann@example.com>`. */
  From: string;
  /** The address of the sender. */
  FromAddress: string;
  /** The name of the sender. */
  FromName: string;
  /** All header fields as text. */
  readonly Header: string;
  /** The language as its charset and letters tell it, such as `latin1`, `greek` or `russian`. */
  readonly Language: string;
  /** The date in local time. */
  LocalDateStr: string;
  /** The program that has made the e-mail (`X-Mailer`). */
  Mailer: string;
  /** The number of bodies that say the same, such as text and HTML. */
  readonly NumAlternatives: number;
  /** The number of e-mails that are attached. */
  readonly NumAttachedMessages: number;
  /** The number of attachments. */
  readonly NumAttachments: number;
  /** The number of hidden recipients. */
  readonly NumBcc: number;
  /** The number of recipients of a copy. */
  readonly NumCC: number;
  /** The age in days; -9999 without a date. */
  readonly NumDaysOld: number;
  /** The number of e-mails in a digest. */
  readonly NumDigests: number;
  /** The number of header fields. */
  readonly NumHeaderFields: number;
  /** The number of pictures and the like that belong to the HTML body. */
  readonly NumRelatedItems: number;
  /** The number of patterns of `SetReplacePattern`. */
  readonly NumReplacePatterns: number;
  /** The number of parts of a report, such as one about delivery. */
  readonly NumReports: number;
  /** The number of recipients. */
  readonly NumTo: number;
  /** The hash of OAEP padding, `sha256` at first. */
  OaepHash: string;
  /** The mask hash of OAEP padding, `sha1` at first. */
  OaepMgfHash: string;
  /** Encrypts for RSA keys with OAEP padding in place of the older one. */
  OaepPadding: boolean;
  /** Saved attachments replace files of the same name, as at first. When it is off they get new names. */
  OverwriteExisting: boolean;
  /** The cipher of encrypted e-mails, `aes` at first. */
  Pkcs7CryptAlg: string;
  /** The bits of its key, 128 at first. */
  Pkcs7KeyLength: number;
  /** The charset to take for received texts that name none. */
  PreferredCharset: string;
  /** New header fields go in front of the others. */
  PrependHeaders: boolean;
  /** Whether the e-mail came encrypted. */
  readonly ReceivedEncrypted: boolean;
  /** Whether the e-mail came signed. */
  readonly ReceivedSigned: boolean;
  /** Where answers go; empty: to the sender. */
  ReplyTo: string;
  /** Asks the reader's program to confirm that the e-mail was read. */
  ReturnReceipt: boolean;
  /** `MailMan` encrypts the e-mail with the certificates of its recipients. */
  SendEncrypted: boolean;
  /** The same as `BounceAddress`; for received e-mails it also shows the field `Sender`. */
  Sender: string;
  /** `MailMan` signs the e-mail. */
  SendSigned: boolean;
  /** Whether all signatures of the received e-mail are valid. It does not say who signed: look at `GetSignedByCert`. */
  readonly SignaturesValid: boolean;
  /** The subject of the certificate that signed the received e-mail. */
  readonly SignedBy: string;
  /** `PKCS1-V1_5`, as at first, or `RSASSA-PSS`. */
  SigningAlg: string;
  /** The hash of signatures. It is `sha1` at first: set `sha256`. */
  SigningHashAlg: string;
  /** The size in bytes. */
  readonly Size: number;
  /** The subject. */
  Subject: string;
  /** The id of the e-mail on its POP3 server. */
  readonly Uidl: string;
  /** HTML that was unpacked names its pictures by relative paths, as at first. */
  UnpackUseRelPaths: boolean;
  /** Attaches the bytes of a `BinData`. */
  AddAttachmentBd(filename: string, bytes: BinData, contentType: string): boolean;
  /** Sets a header field of an attachment. */
  AddAttachmentHeader(index: number, name: string, value: string): void;
  /** Adds a hidden recipient. */
  AddBcc(name: string, address: string): boolean;
  /** Adds a recipient of a copy. */
  AddCC(name: string, address: string): boolean;
  /** Attaches bytes. The file name tells the content type. */
  AddDataAttachment(filename: string, bytes: ArrayBufferView): boolean;
  /** Attaches bytes with a content type. */
  AddDataAttachment2(filename: string, bytes: ArrayBufferView, contentType: string): boolean;
  /** Adds a certificate for which the e-mail will be encrypted. */
  AddEncryptCert(cert: Cert): boolean;
  /** Attaches a file and gives the content type that its name tells. */
  AddFileAttachment(path: string): string | null;
  /** Attaches a file with a content type. */
  AddFileAttachment2(path: string, contentType: string): boolean;
  /**
   * Sets a header field, in place of those with the same name. Recipients get the e-mail only by `AddTo` and its
   * like.
   */
  AddHeaderField(name: string, value: string): void;
  /** Adds a header field beside those with the same name. */
  AddHeaderField2(name: string, value: string): void;
  /** Adds an HTML body beside the text. */
  AddHtmlAlternativeBody(html: string): boolean;
  /** Adds an invitation for calendars, with a method such as `REQUEST`. */
  AddiCalendarAlternativeBody(calendar: string, method: string): boolean;
  /** Adds hidden recipients from a list with commas. */
  AddMultipleBcc(list: string): boolean;
  /** Adds recipients of a copy from a list with commas. */
  AddMultipleCC(list: string): boolean;
  /** Adds recipients from a list with commas. */
  AddMultipleTo(list: string): boolean;
  /** Certificates and keys for decrypting, from the bytes of a PFX file. Give them before the e-mail is loaded. */
  AddPfxSourceData(pfx: ArrayBufferView, password: string): boolean;
  /** Certificates and keys for decrypting, from a PFX file. Give them before the e-mail is loaded. */
  AddPfxSourceFile(path: string, password: string): boolean;
  /** Adds a text body beside the HTML. */
  AddPlainTextAlternativeBody(text: string): boolean;
  /** Adds a picture for the HTML body from a `BinData` and gives its id: write `<img src="cid:...">` with it. */
  AddRelatedBd(filename: string, bytes: BinData): string | null;
  /** Adds a picture from a `BinData` under the name that stands in the HTML. */
  AddRelatedBd2(bytes: BinData, nameInHtml: string): boolean;
  /** Adds a picture for the HTML body and gives its id: write `<img src="cid:...">` with it. */
  AddRelatedData(filename: string, bytes: ArrayBufferView): string | null;
  /** Adds a picture under the name that stands in the HTML. */
  AddRelatedData2(bytes: ArrayBufferView, nameInHtml: string): void;
  /** Adds a picture for the HTML body from a file and gives its id: write `<img src="cid:...">` with it. */
  AddRelatedFile(path: string): string | null;
  /** Adds a picture from a file under the name that stands in the HTML. */
  AddRelatedFile2(path: string, nameInHtml: string): boolean;
  /** Sets a header field of a related item. */
  AddRelatedHeader(index: number, name: string, value: string): void;
  /** Adds a text, such as a style sheet, for the HTML body and gives its id. */
  AddRelatedString(filename: string, text: string, charset: string): string | null;
  /** Adds a text, such as a style sheet, under the name that stands in the HTML. */
  AddRelatedString2(nameInHtml: string, text: string, charset: string): void;
  /** Attaches a text in UTF-8. */
  AddStringAttachment(filename: string, text: string): boolean;
  /** Attaches a text in the given charset. */
  AddStringAttachment2(filename: string, text: string, charset: string): boolean;
  /** Adds a recipient. */
  AddTo(name: string, address: string): boolean;
  /** Decrypts what `AesEncrypt` has encrypted. */
  AesDecrypt(password: string): boolean;
  /** Encrypts all bodies with a password, in a form that only `AesDecrypt` reads. */
  AesEncrypt(password: string): boolean;
  /** Appends text to `Body`. */
  AppendToBody(text: string): void;
  /** `FixRelated` moves attachments that the HTML body shows to its related items. */
  ApplyFixups(names: string): boolean;
  /**
   * Unpacks the HTML body and its pictures into a folder, for a web page. `prefix` begins the names of the files,
   * `urlPath` the links to them.
   */
  AspUnpack(prefix: string, directory: string, urlPath: string, cleanFiles: boolean): boolean;
  /** The same as `AspUnpack`, but gives the HTML in place of writing it. */
  AspUnpack2(prefix: string, directory: string, urlPath: string, cleanFiles: boolean): Buffer;
  /** Attaches another e-mail, from its MIME bytes. */
  AttachMessage(mime: ArrayBufferView): boolean;
  /** Bytes as they stand in a header field, in the encoding B. */
  BEncodeBytes(bytes: ArrayBufferView, charset: string): string | null;
  /** A text as it stands in a header field, in the encoding B. */
  BEncodeString(text: string, charset: string): string | null;
  /** Begins an empty e-mail. */
  Clear(): void;
  /** Removes the hidden recipients. */
  ClearBcc(): void;
  /** Removes the recipients of a copy. */
  ClearCC(): void;
  /** Forgets the certificates of `AddEncryptCert`. */
  ClearEncryptCerts(): void;
  /** Removes the recipients. */
  ClearTo(): void;
  /** A copy of the e-mail. */
  Clone(): Email | null;
  /** A fingerprint that stays the same on all ways of the e-mail. `fold` makes it shorter. */
  ComputeGlobalKey2(encoding: string, fold: boolean): string | null;
  /** Makes a report that the e-mail was delivered or not, with fields in XML. */
  CreateDsn(explanation: string, fieldsXml: string, headersOnly: boolean): Email | null;
  /** Makes an e-mail that forwards this one. */
  CreateForward(): Email | null;
  /** Makes a confirmation that the e-mail was read, with fields in XML. */
  CreateMdn(explanation: string, fieldsXml: string, headersOnly: boolean): Email | null;
  /** Makes an answer to this e-mail. */
  CreateReply(): Email | null;
  /** Writes the HTML body with its pictures to a web archive and gives its path; an empty path: a temporary file. */
  CreateTempMht(path: string): string | null;
  /** Removes all attachments. */
  DropAttachments(): void;
  /** Removes a related item. */
  DropRelatedItem(index: number): void;
  /** Removes all related items. */
  DropRelatedItems(): void;
  /** Removes an attachment. */
  DropSingleAttachment(index: number): boolean;
  /** The certificate that has issued another one, among those that the object knows. */
  FindIssuer(cert: Cert): Cert | null;
  /** A new name for a file, ending in `.eml`. */
  GenerateFilename(): string | null;
  /** One of the bodies that say the same. */
  GetAlternativeBody(index: number): string | null;
  /** Appends one of the bodies to a `BinData`. */
  GetAlternativeBodyBd(index: number, out: BinData): boolean;
  /** The body of a type such as `text/html`. */
  GetAlternativeBodyByContentType(contentType: string): string | null;
  /** The type of one of the bodies. */
  GetAlternativeContentType(index: number): string | null;
  /** A header field of one of the bodies. */
  GetAltHeaderField(index: number, name: string): string | null;
  /** An e-mail that is attached. */
  GetAttachedMessage(index: number): Email | null;
  /** An attribute in a header field of an attached e-mail. */
  GetAttachedMessageAttr(index: number, field: string, attribute: string): string | null;
  /** The file name of an attached e-mail. */
  GetAttachedMessageFilename(index: number): string | null;
  /** An attribute in a header field of an attachment. */
  GetAttachmentAttr(index: number, field: string, attribute: string): string | null;
  /** Puts the bytes of an attachment into a `BinData`, in place of what it holds. */
  GetAttachmentBd(index: number, out: BinData): boolean;
  /** The id of an attachment, if it has one. */
  GetAttachmentContentID(index: number): string | null;
  /** The content type of an attachment. */
  GetAttachmentContentType(index: number): string | null;
  /** The bytes of an attachment. */
  GetAttachmentData(index: number): Buffer;
  /** The file name of an attachment. */
  GetAttachmentFilename(index: number): string | null;
  /** A header field of an attachment. */
  GetAttachmentHeader(index: number, name: string): string | null;
  /** The size of an attachment in bytes; -1 when there is none. */
  GetAttachmentSize(index: number): number;
  /** The text of an attachment in the given charset. */
  GetAttachmentString(index: number, charset: string): string | null;
  /** The text of an attachment, with line ends CR LF. */
  GetAttachmentStringCrLf(index: number, charset: string): string | null;
  /** A hidden recipient, such as `Ann <ann@example.com>`. */
  GetBcc(index: number): string | null;
  /** The address of a hidden recipient. */
  GetBccAddr(index: number): string | null;
  /** The name of a hidden recipient. */
  GetBccName(index: number): string | null;
  /** A recipient of a copy, such as `Ann <ann@example.com>`. */
  GetCC(index: number): string | null;
  /** The address of a recipient of a copy. */
  GetCcAddr(index: number): string | null;
  /** The name of a recipient of a copy. */
  GetCcName(index: number): string | null;
  /** A field of a report about delivery, such as `Status`. */
  GetDeliveryStatusInfo(field: string): string | null;
  /** An e-mail of a digest. */
  GetDigest(index: number): Email | null;
  /** The recipients that a report about delivery speaks of. */
  GetDsnFinalRecipients(): StringArray | null;
  /** The date. */
  GetDt(): QxDateTime | null;
  /** The first certificate for which the e-mail will be encrypted. */
  GetEncryptCert(): Cert | null;
  /** The certificate for which the received e-mail was encrypted. */
  GetEncryptedByCert(): Cert | null;
  /** The bytes of any file. */
  GetFileContent(path: string): Buffer;
  /** The value of a header field. */
  GetHeaderField(name: string): string | null;
  /** The name of a header field by its index. */
  GetHeaderFieldName(index: number): string | null;
  /** The value of a header field by its index. */
  GetHeaderFieldValue(index: number): string | null;
  /** The HTML body. */
  GetHtmlBody(): string | null;
  /** The UID on the IMAP server; -1 when it is not known. */
  GetImapUid(): number;
  /** The hosts to which the HTML body links. */
  GetLinkedDomains(): StringArray | null;
  /** The value of a header field as bytes in the given charset. */
  GetMbHeaderField(name: string, charset: string): Buffer;
  /** The HTML body as bytes in the given charset. */
  GetMbHtmlBody(charset: string): Buffer;
  /** The text body as bytes in the given charset. */
  GetMbPlainTextBody(charset: string): Buffer;
  /** The whole e-mail as MIME text. */
  GetMime(): string | null;
  /** Appends the whole e-mail to a `BinData`, as MIME. */
  GetMimeBd(out: BinData): boolean;
  /** The whole e-mail as MIME bytes. */
  GetMimeBinary(): Buffer;
  /** Appends the whole e-mail to a `StringBuilder`, as MIME. */
  GetMimeSb(out: StringBuilder): boolean;
  /** The bytes of one of the parts with that content type, such as `image/*`. */
  GetNthBinaryPartOfType(index: number, contentType: string, inlineOnly: boolean, excludeAttachments: boolean): Buffer;
  /** The text of one of the parts with that content type, such as `text/*`. */
  GetNthTextPartOfType(index: number, contentType: string, inlineOnly: boolean, excludeAttachments: boolean): string | null;
  /** The number of parts with that content type. */
  GetNumPartsOfType(contentType: string, inlineOnly: boolean, excludeAttachments: boolean): number;
  /** The text body. */
  GetPlainTextBody(): string | null;
  /** An attribute in a header field of a related item. */
  GetRelatedAttr(index: number, field: string, attribute: string): string | null;
  /** The id of a related item. */
  GetRelatedContentID(index: number): string | null;
  /** The name under which the HTML body shows a related item. */
  GetRelatedContentLocation(index: number): string | null;
  /** The content type of a related item. */
  GetRelatedContentType(index: number): string | null;
  /** The bytes of a related item. */
  GetRelatedData(index: number): Buffer;
  /** The file name of a related item. */
  GetRelatedFilename(index: number): string | null;
  /** The text of a related item in the given charset. */
  GetRelatedString(index: number, charset: string): string | null;
  /** The text of a related item, with line ends CR LF. */
  GetRelatedStringCrLf(index: number, charset: string): string | null;
  /** A pattern of `SetReplacePattern` by its index. */
  GetReplacePattern(index: number): string | null;
  /** The same as `GetReplacePattern`. `GetReplaceString2` gives what replaces it. */
  GetReplaceString(index: number): string | null;
  /** What replaces a pattern. */
  GetReplaceString2(pattern: string): string | null;
  /** A part of a report, such as one about delivery. */
  GetReport(index: number): string | null;
  /** The certificate that signed the received e-mail. Compare it with `From`: nobody else does. */
  GetSignedByCert(): Cert | null;
  /** The certificate that signed the received e-mail, with its issuers. */
  GetSignedByCertChain(): CertChain | null;
  /** The certificate that will sign the e-mail. */
  GetSigningCert(): Cert | null;
  /** A recipient, such as `Ann <ann@example.com>`. */
  GetTo(index: number): string | null;
  /** The address of a recipient. */
  GetToAddr(index: number): string | null;
  /** The name of a recipient. */
  GetToName(index: number): string | null;
  /** The whole e-mail as XML. */
  GetXml(): string | null;
  /** Whether a header field fits a pattern, in which `*` stands for any characters. */
  HasHeaderMatching(name: string, pattern: string, caseSensitive: boolean): boolean;
  /** Whether there is an HTML body. */
  HasHtmlBody(): boolean;
  /** Whether there is a text body. */
  HasPlainTextBody(): boolean;
  /** Whether the e-mail is a report, such as one about delivery. */
  IsMultipartReport(): boolean;
  /** Loads an e-mail from a file, or from MIME text. */
  LoadEml(pathOrMime: string): boolean;
  /** Takes over the object that a finished task has made; `LastMethodSuccess` stays false. */
  LoadTaskResult(task: Task): void;
  /** Loads an e-mail from an XML file. */
  LoadXml(path: string): boolean;
  /** Loads an e-mail from XML text. */
  LoadXmlString(xml: string): boolean;
  /** Bytes as they stand in a header field, in the encoding Q. */
  QEncodeBytes(bytes: ArrayBufferView, charset: string): string | null;
  /** A text as it stands in a header field, in the encoding Q. */
  QEncodeString(text: string, charset: string): string | null;
  /** Removes an attached e-mail. */
  RemoveAttachedMessage(index: number): void;
  /** Removes all attached e-mails. */
  RemoveAttachedMessages(): void;
  /** Leaves only the last part of the attachments' file names. */
  RemoveAttachmentPaths(): void;
  /** Removes a header field. */
  RemoveHeaderField(name: string): void;
  /** Removes the HTML body. */
  RemoveHtmlAlternative(): void;
  /** Removes the text body. */
  RemovePlainTextAlternative(): void;
  /** Saves all attachments into a folder. */
  SaveAllAttachments(directory: string): boolean;
  /** Saves an attachment into a folder. */
  SaveAttachedFile(index: number, directory: string): boolean;
  /** Saves the e-mail to a file, as MIME. */
  SaveEml(path: string): boolean;
  /** Saves a related item into a folder. */
  SaveRelatedItem(index: number, directory: string): boolean;
  /** Saves the e-mail to a file, as XML. */
  SaveXml(path: string): boolean;
  /** The charset that an attachment names. */
  SetAttachmentCharset(index: number, charset: string): boolean;
  /** `attachment`, or `inline` for one that is shown in the text. */
  SetAttachmentDisposition(index: number, disposition: string): boolean;
  /** Changes the file name of an attachment. */
  SetAttachmentFilename(index: number, filename: string): boolean;
  /** Bytes become the body. */
  SetBinaryBody(bytes: ArrayBufferView, contentType: string, disposition: string, filename: string): boolean;
  /** The certificate with its key for decrypting. Give it before the e-mail is loaded. */
  SetDecryptCert(cert: Cert): boolean;
  /** A certificate and its key for decrypting. Give them before the e-mail is loaded. */
  SetDecryptCert2(cert: Cert, key: PrivateKey): boolean;
  /** Sets the date. */
  SetDt(time: QxDateTime): boolean;
  /** An EDIFACT message becomes the body. */
  SetEdifactBody(message: string, name: string, filename: string, charset: string): void;
  /** The only certificate for which the e-mail will be encrypted. */
  SetEncryptCert(cert: Cert): boolean;
  /** Loads an e-mail from a `BinData` with MIME bytes. */
  SetFromMimeBd(mime: BinData): boolean;
  /** Loads an e-mail from MIME bytes. */
  SetFromMimeBytes(mime: ArrayBufferView): boolean;
  /** Loads an e-mail from MIME bytes in the given charset. */
  SetFromMimeBytes2(mime: ArrayBufferView, charset: string): boolean;
  /** Loads an e-mail from a `StringBuilder` with MIME text. */
  SetFromMimeSb(mime: StringBuilder): boolean;
  /** Loads an e-mail from MIME text. */
  SetFromMimeText(mime: string): boolean;
  /** Loads an e-mail from XML text. */
  SetFromXmlText(xml: string): boolean;
  /** Sets the HTML body and keeps the text beside it. */
  SetHtmlBody(html: string): void;
  /** Sets the HTML body from bytes in the given charset. */
  SetMbHtmlBody(charset: string, html: ArrayBufferView): boolean;
  /** Sets the text body from bytes in the given charset. */
  SetMbPlainTextBody(charset: string, text: ArrayBufferView): boolean;
  /** Changes the file name of a related item. */
  SetRelatedFilename(index: number, filename: string): boolean;
  /** Wherever the pattern stands, the replacement will stand in what is sent. The e-mail itself stays as it is. */
  SetReplacePattern(pattern: string, replacement: string): boolean;
  /** The certificate with its key that will sign the e-mail. */
  SetSigningCert(cert: Cert): boolean;
  /** A certificate and its key that will sign the e-mail. */
  SetSigningCert2(cert: Cert, key: PrivateKey): boolean;
  /** Sets the body, with a type such as `text/plain`. An HTML body that stands alone goes. */
  SetTextBody(text: string, contentType: string): void;
  /** Whether another e-mail has the same `Uidl`. */
  UidlEquals(other: Email): boolean;
  /** Writes the HTML body to a file and its pictures into a folder beside it. */
  UnpackHtml(directory: string, htmlFilename: string, partsDirectory: string): boolean;
  /** Takes out of the HTML body what is there to deceive filters. */
  UnSpamify(): void;
  /** Replaces attached Zip archives by the files in them. */
  UnzipAttachments(): boolean;
  /** Uses the certificates and keys of a vault for decrypting. */
  UseCertVault(vault: XmlCertVault): boolean;
  /** Replaces all attachments by one Zip archive. */
  ZipAttachments(zipFilename: string): boolean;
}

/** A list of e-mails. */
export class EmailBundle extends LoggingObject {
  /** The number of e-mails. */
  readonly MessageCount: number;
  /** Appends an e-mail. */
  AddEmail(email: Email): boolean;
  /** The first e-mail that has a header field with exactly this value. */
  FindByHeader(name: string, value: string): Email | null;
  /** An e-mail by its index. */
  GetEmail(index: number): Email | null;
  /** The ids of the e-mails on their POP3 server. */
  GetUidls(): StringArray | null;
  /** All e-mails as XML, the last one first. */
  GetXml(): string | null;
  /** Takes over the object that a finished task has made; `LastMethodSuccess` stays false. */
  LoadTaskResult(task: Task): void;
  /** Appends the e-mails of an XML file. */
  LoadXml(path: string): boolean;
  /** Appends the e-mails of an XML text. */
  LoadXmlString(xml: string): boolean;
  /** Removes the e-mail with the same `Uidl`, or else with the same Message-ID. */
  RemoveEmail(email: Email): boolean;
  /** Removes an e-mail by its index. */
  RemoveEmailByIndex(index: number): boolean;
  /** Saves all e-mails to a file, as XML. */
  SaveXml(path: string): boolean;
  /** Sorts by date. */
  SortByDate(ascending: boolean): void;
  /** Sorts by the first recipient. */
  SortByRecipient(ascending: boolean): void;
  /** Sorts by sender. */
  SortBySender(ascending: boolean): void;
  /** Sorts by subject. */
  SortBySubject(ascending: boolean): void;
}

export class FileAccess extends LoggingObject {
  readonly CurrentDir: string;
  readonly EndOfFile: boolean;
  readonly FileOpenError: number;
  readonly FileOpenErrorMsg: string;
  AppendAnsi(text: string): boolean;
  AppendBd(bytes: BinData): boolean;
  AppendSb(text: StringBuilder, charset: string): boolean;
  AppendText(text: string, charset: string): boolean;
  AppendUnicodeBOM(): boolean;
  AppendUtf8BOM(): boolean;
  DirAutoCreate(filePath: string): boolean;
  DirCreate(path: string): boolean;
  DirDelete(path: string): boolean;
  DirEnsureExists(path: string): boolean;
  FileClose(): void;
  FileContentsEqual(path1: string, path2: string): boolean;
  FileCopy(from: string, to: string, failIfExists: boolean): boolean;
  FileDelete(path: string): boolean;
  FileExists(path: string): boolean;
  FileExists3(path: string): number;
  FileOpen(path: string, access: number, shareMode: number, disposition: number, attributes: number): boolean;
  FileRead(maxBytes: number): Buffer;
  FileReadBd(maxBytes: number, out: BinData): boolean;
  FileRename(from: string, to: string): boolean;
  FileSeek(offset: number, origin: number): boolean;
  FileSize(path: string): number;
  FileType(path: string): number;
  FileWrite(bytes: ArrayBufferView): boolean;
  FileWriteBd(bytes: BinData, offset: number, numBytes: number): boolean;
  GenBlockId(index: number, length: number, encoding: string): string | null;
  GetDirectoryName(path: string): string | null;
  GetExtension(path: string): string | null;
  GetFileName(path: string): string | null;
  GetFileNameWithoutExtension(path: string): string | null;
  GetFileTime(path: string, which: number): QxDateTime | null;
  GetLastModified(path: string): QxDateTime | null;
  GetNumBlocks(blockSize: number): number;
  GetTempFilename(dir: string, prefix: string): string | null;
  OpenForAppend(path: string): boolean;
  OpenForRead(path: string): boolean;
  OpenForReadWrite(path: string): boolean;
  OpenForWrite(path: string): boolean;
  ReadBinaryToEncoded(path: string, encoding: string): string | null;
  ReadBlock(index: number, blockSize: number): Buffer;
  ReadEntireFile(path: string): Buffer;
  ReadEntireTextFile(path: string, charset: string): string | null;
  ReassembleFile(dir: string, prefix: string, extension: string, path: string): boolean;
  ReplaceStrings(path: string, charset: string, find: string, replacement: string): number;
  SetCurrentDir(path: string): boolean;
  SetFileTimes(path: string, created: QxDateTime, accessed: QxDateTime, modified: QxDateTime): boolean;
  SetLastModified(path: string, modified: QxDateTime): boolean;
  SplitFile(path: string, prefix: string, extension: string, partSize: number, dir: string): boolean;
  SymlinkCreate(target: string, link: string): boolean;
  SymlinkTarget(link: string): string | null;
  TreeDelete(path: string): boolean;
  WriteEntireFile(path: string, bytes: ArrayBufferView): boolean;
  WriteEntireTextFile(path: string, text: string, charset: string, withBom: boolean): boolean;
}

/** Files and folders on an FTP server, in the clear or under TLS: connect, then upload, download, list and mirror. */
export class Ftp2 extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /** The account, for servers that ask for one after the password. */
  Account: string;
  /** The last local port for the server to connect to, if `Passive` is off. */
  ActivePortRangeEnd: number;
  /** The first local port for the server to connect to, if `Passive` is off; 0: any. */
  ActivePortRangeStart: number;
  /** The size of the next upload in bytes, for servers that want to know it before; 0: it is not told. */
  AllocateSize: number;
  /** Lists folders with the command MLSD where the server has it, as at first. */
  AllowMlsd: boolean;
  /** The bytes that the current or last download has brought, as a number of 32 bits. */
  readonly AsyncBytesReceived: number;
  /** The bytes that the current or last download has brought, also while it runs in a task. */
  readonly AsyncBytesReceived64: number;
  /** The bytes that the current or last upload has sent, as a number of 32 bits. */
  readonly AsyncBytesSent: number;
  /** The bytes that the current or last upload has sent, also while it runs in a task. */
  readonly AsyncBytesSent64: number;
  /** The same as `AuthTls`, for old servers. */
  AuthSsl: boolean;
  /** Begins TLS after the connect, on port 21. Without TLS the connect fails. */
  AuthTls: boolean;
  /** Asks the server after the login what it can do, as at first. */
  AutoFeat: boolean;
  /** Mends TLS settings that don't fit the port, as at first. The changes stay. */
  AutoFix: boolean;
  /** Asks for the size before a download, so that `PercentDone` can be called. */
  AutoGetSizeForProgress: boolean;
  /** Turns UTF-8 names on after the login, as at first. */
  AutoOptsUtf8: boolean;
  /** Turns `UseEpsv` on when the server knows the command. */
  AutoSetUseEpsv: boolean;
  /** Asks after the login what kind of system the server is, as at first. */
  AutoSyst: boolean;
  /** Compares the checksum after uploads, where the server can. */
  AutoXcrc: boolean;
  /** The most bytes to receive in a second; 0: no limit. */
  BandwidthThrottleDown: number;
  /** The most bytes to send in a second; 0: no limit. */
  BandwidthThrottleUp: number;
  /** The address of this machine to connect from, if it has several; empty: any. */
  ClientIpAddress: string;
  /** The charset of names in commands, UTF-8 at first. */
  CommandCharset: string;
  /**
   * Why the last connect failed: 0 it did not, 1 no host name, 2 unknown host, 3 no answer from DNS, 4 aborted, 6
   * time-out, 7 refused, 50 the proxy wants a login, from 100 on TLS (106: invalid certificate).
   */
  readonly ConnectFailReason: number;
  /** Seconds to wait for a connection, 30 at first. */
  ConnectTimeout: number;
  /** Whether the last connect reached the server. */
  readonly ConnectVerified: boolean;
  /** Line ends of downloads: 0 as they come, 1 CR LF, 2 LF, 3 CR LF in place of a bare LF. */
  CrlfMode: number;
  /** Whether file contents are encrypted, too: `control`, as the connection is, `private` or `clear`. */
  DataProtection: string;
  /** The charset of listings, UTF-8 at first. */
  DirListingCharset: string;
  /** Bytes a second of the last download. */
  readonly DownloadTransferRate: number;
  /** The address for the server to connect to, if `Passive` is off; empty: that of the connection. */
  ForcePortIpAddress: string;
  /** What the server said when the connection was made. */
  readonly Greeting: string;
  /** Whether the server can compress transfers: see `SetModeZ`. */
  readonly HasModeZ: boolean;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** The server. */
  Hostname: string;
  /** How to log in to the HTTP proxy: `basic`, `digest`, `ntlm` or `negotiate`. */
  HttpProxyAuthMethod: string;
  /** The Windows domain of the proxy login, for NTLM. */
  HttpProxyDomain: string;
  /** The HTTP proxy to connect through; empty: none. */
  HttpProxyHostname: string;
  /** The password for the HTTP proxy. */
  HttpProxyPassword: string;
  /** The port of the HTTP proxy, 80 at first. */
  HttpProxyPort: number;
  /** The login for the HTTP proxy. */
  HttpProxyUsername: string;
  /** Milliseconds without progress after which a transfer gives up, 60000 at first. */
  IdleTimeoutMs: number;
  /** Whether there is a connection. It sends nothing. */
  readonly IsConnected: boolean;
  /** Keeps commands and replies in `SessionLog`. */
  KeepSessionLog: boolean;
  /** It is only stored: what it asks for is always done. */
  LargeFileMeasures: boolean;
  /** The last reply of the server. */
  readonly LastReply: string;
  /** What the listing shows, such as `*.txt`. Indexes count in this listing. */
  ListPattern: string;
  /** Whether the last login succeeded. */
  readonly LoginVerified: boolean;
  /** Whether the last download broke off in the middle. */
  readonly PartialTransfer: boolean;
  /** This side opens the connections for files, as at first. Else the server does, which firewalls mostly forbid. */
  Passive: boolean;
  /** Connects for files to the address of the server, whatever address it names, as at first. */
  PassiveUseHostAddr: boolean;
  /** The password. */
  Password: string;
  /** What `PercentDone` counts to: 100, or up to 100000 for finer steps. */
  PercentDoneScale: number;
  /** The port: 21, or 990 with `Ssl`. */
  Port: number;
  /** Takes an IPv6 address where a name has both kinds. */
  PreferIpv6: boolean;
  /** Lists only names. */
  PreferNlst: boolean;
  /** The same as `ProgressMonSize64`, for sizes below 2 GB. */
  ProgressMonSize: number;
  /** The size of the next download, if you know it, so that `PercentDone` can be called. */
  ProgressMonSize64: number;
  /** An FTP proxy; empty: none. */
  ProxyHostname: string;
  /** How to log in through the FTP proxy, 1 to 8; 0: no proxy. `DetermineProxyMethod` finds it. */
  ProxyMethod: number;
  /** The password for the FTP proxy. */
  ProxyPassword: string;
  /** The port of the FTP proxy. */
  ProxyPort: number;
  /** The login for the FTP proxy. */
  ProxyUsername: string;
  /** Seconds to wait for a reply of the server, 60 at first. */
  ReadTimeout: number;
  /** Connects only to servers that prove their name with a valid certificate. It is off at first. */
  RequireSslCertVerify: boolean;
  /** The next transfer continues a partial file, in both directions. Then it is false again. */
  RestartNext: boolean;
  /** Commands and replies, if `KeepSessionLog` is on. */
  readonly SessionLog: string;
  /** The SOCKS proxy to connect through. It is used when `SocksVersion` is set. */
  SocksHostname: string;
  /** The password for the SOCKS proxy, which only version 5 takes. */
  SocksPassword: string;
  /** The port of the SOCKS proxy, 1080 at first. */
  SocksPort: number;
  /** The login for the SOCKS proxy; empty: none. */
  SocksUsername: string;
  /** 4 or 5; 0: no SOCKS proxy. */
  SocksVersion: number;
  /** The size of the system's receive buffer in bytes. Better leave it to the system, unless you have measured. */
  SoRcvBuf: number;
  /** The size of the system's send buffer in bytes. Better leave it to the system, unless you have measured. */
  SoSndBuf: number;
  /** Uses TLS from the start, on port 990. */
  Ssl: boolean;
  /**
   * Names of the cipher suites to offer, with commas between; `best-practices` leaves out the weak ones. Empty:
   * all.
   */
  SslAllowedCiphers: string;
  /** The versions of TLS to use, such as `TLS 1.2 or higher` or `TLS 1.1`; what is unknown means `default`. */
  SslProtocol: string;
  /** Whether the server has proved its name. */
  readonly SslServerCertVerified: boolean;
  /** Mirroring makes local folders also where no file comes in. */
  SyncCreateAllLocalDirs: boolean;
  /** The files that the last mirroring has moved or deleted, one a line. */
  SyncedFiles: string;
  /** Only files that fit one of these patterns are mirrored, such as `*.txt;*.md`; empty: all. */
  SyncMustMatch: string;
  /** Only folders that fit one of these patterns are mirrored; empty: all. */
  SyncMustMatchDir: string;
  /** Files that fit one of these patterns are not mirrored. */
  SyncMustNotMatch: string;
  /** Folders that fit one of these patterns are not mirrored. */
  SyncMustNotMatchDir: string;
  /** The files that `SyncRemoteTree2` would send, one a line. */
  readonly SyncPreview: string;
  /** The cipher suite that the connection uses. */
  readonly TlsCipherSuite: string;
  /**
   * The public keys that the server may have: hash, encoding and fingerprints, such as `sha256, base64, K87o...`.
   * Empty: any.
   */
  TlsPinSet: string;
  /** The version of TLS that the connection uses. */
  readonly TlsVersion: string;
  /** Bytes a second of the last upload. */
  readonly UploadTransferRate: number;
  /** Uses the newer command for opening connections, which some firewalls don't know. */
  UseEpsv: boolean;
  /** The login, `anonymous` at first. */
  Username: string;
  /** Appends a local file to a remote one. */
  AppendFile(localPath: string, remotePath: string): boolean;
  /** `AppendFile` as a task. `GetResultBool()` of the task gives the result. */
  AppendFileAsync(localPath: string, remotePath: string): Task;
  /** Appends bytes to a remote file. */
  AppendFileFromBinaryData(remotePath: string, bytes: ArrayBufferView): boolean;
  /** `AppendFileFromBinaryData` as a task. `GetResultBool()` of the task gives the result. */
  AppendFileFromBinaryDataAsync(remotePath: string, bytes: ArrayBufferView): Task;
  /** Appends text to a remote file, in the given charset. */
  AppendFileFromTextData(remotePath: string, text: string, charset: string): boolean;
  /** `AppendFileFromTextData` as a task. `GetResultBool()` of the task gives the result. */
  AppendFileFromTextDataAsync(remotePath: string, text: string, charset: string): Task;
  /** Changes the current remote folder. */
  ChangeRemoteDir(dir: string): boolean;
  /** `ChangeRemoteDir` as a task. `GetResultBool()` of the task gives the result. */
  ChangeRemoteDirAsync(dir: string): Task;
  /** Whether there is a connection. It sends nothing. */
  CheckConnection(): boolean;
  /** `CheckConnection` as a task. `GetResultBool()` of the task gives the result. */
  CheckConnectionAsync(): Task;
  /** Goes on without TLS for commands. Files stay encrypted. */
  ClearControlChannel(): boolean;
  /** `ClearControlChannel` as a task. `GetResultBool()` of the task gives the result. */
  ClearControlChannelAsync(): Task;
  /** Forgets the listing: the next question fetches a new one. */
  ClearDirCache(): void;
  /** Empties `SessionLog`. */
  ClearSessionLog(): void;
  /** Connects and logs in. */
  Connect(): boolean;
  /** `Connect` as a task. `GetResultBool()` of the task gives the result. */
  ConnectAsync(): Task;
  /** Connects without a login: `LoginAfterConnectOnly` does the rest. */
  ConnectOnly(): boolean;
  /** `ConnectOnly` as a task. `GetResultBool()` of the task gives the result. */
  ConnectOnlyAsync(): Task;
  /** Begins TLS on an open connection. */
  ConvertToTls(): boolean;
  /** `ConvertToTls` as a task. `GetResultBool()` of the task gives the result. */
  ConvertToTlsAsync(): Task;
  /** A list of what `PutTree` would do, for `PutPlan`. */
  CreatePlan(localDir: string): string | null;
  /** `CreatePlan` as a task. `GetResultString()` of the task gives the result. */
  CreatePlanAsync(localDir: string): Task;
  /** Makes a remote folder. */
  CreateRemoteDir(dir: string): boolean;
  /** `CreateRemoteDir` as a task. `GetResultBool()` of the task gives the result. */
  CreateRemoteDirAsync(dir: string): Task;
  /** Deletes the files that fit the pattern, and gives their number; -1 when one could not be deleted. */
  DeleteMatching(pattern: string): number;
  /** `DeleteMatching` as a task. `GetResultInt()` of the task gives the result. */
  DeleteMatchingAsync(pattern: string): Task;
  /** Deletes a remote file. */
  DeleteRemoteFile(path: string): boolean;
  /** `DeleteRemoteFile` as a task. `GetResultBool()` of the task gives the result. */
  DeleteRemoteFileAsync(path: string): Task;
  /** Deletes all that is in the current remote folder. */
  DeleteTree(): boolean;
  /** `DeleteTree` as a task. `GetResultBool()` of the task gives the result. */
  DeleteTreeAsync(): Task;
  /** Tries the login methods of FTP proxies and gives the one that works; 0: none; -1: no proxy answers. */
  DetermineProxyMethod(): number;
  /** `DetermineProxyMethod` as a task. `GetResultInt()` of the task gives the result. */
  DetermineProxyMethodAsync(): Task;
  /** Tries TLS modes and kinds of connections and gives an XML report of those that work. */
  DetermineSettings(): string | null;
  /** `DetermineSettings` as a task. `GetResultString()` of the task gives the result. */
  DetermineSettingsAsync(): Task;
  /** The current remote folder with all that is below it, as XML. */
  DirTreeXml(): string | null;
  /** `DirTreeXml` as a task. `GetResultString()` of the task gives the result. */
  DirTreeXmlAsync(): Task;
  /** Says goodbye and closes the connection. */
  Disconnect(): boolean;
  /** `Disconnect` as a task. `GetResultBool()` of the task gives the result. */
  DisconnectAsync(): Task;
  /** Downloads the current remote folder with all that is below it. */
  DownloadTree(localRoot: string): boolean;
  /** `DownloadTree` as a task. `GetResultBool()` of the task gives the result. */
  DownloadTreeAsync(localRoot: string): Task;
  /** What the server can do, in its own words. */
  Feat(): string | null;
  /** `Feat` as a task. `GetResultString()` of the task gives the result. */
  FeatAsync(): Task;
  /** When a file was made, by its index in the listing. */
  GetCreateDt(index: number): QxDateTime | null;
  /** `GetCreateDt` as a task. `LoadTaskResult(task)` of a new `QxDateTime` takes the result. */
  GetCreateDtAsync(index: number): Task;
  /** When a file was made. */
  GetCreateDtByName(name: string): QxDateTime | null;
  /** `GetCreateDtByName` as a task. `LoadTaskResult(task)` of a new `QxDateTime` takes the result. */
  GetCreateDtByNameAsync(name: string): Task;
  /** When a file was made, as text. */
  GetCreateTimeByNameStr(name: string): string | null;
  /** `GetCreateTimeByNameStr` as a task. `GetResultString()` of the task gives the result. */
  GetCreateTimeByNameStrAsync(name: string): Task;
  /** When a file was made, by its index in the listing, as text. */
  GetCreateTimeStr(index: number): string | null;
  /** `GetCreateTimeStr` as a task. `GetResultString()` of the task gives the result. */
  GetCreateTimeStrAsync(index: number): Task;
  /** The current remote folder. */
  GetCurrentRemoteDir(): string | null;
  /** `GetCurrentRemoteDir` as a task. `GetResultString()` of the task gives the result. */
  GetCurrentRemoteDirAsync(): Task;
  /** The number of files and folders in the listing, or -1. */
  GetDirCount(): number;
  /** `GetDirCount` as a task. `GetResultInt()` of the task gives the result. */
  GetDirCountAsync(): Task;
  /** Downloads a file. */
  GetFile(remotePath: string, localPath: string): boolean;
  /** `GetFile` as a task. `GetResultBool()` of the task gives the result. */
  GetFileAsync(remotePath: string, localPath: string): Task;
  /** Downloads a file and appends it to a `BinData`. */
  GetFileBd(remotePath: string, out: BinData): boolean;
  /** `GetFileBd` as a task. `GetResultBool()` of the task gives the result. */
  GetFileBdAsync(remotePath: string, out: BinData): Task;
  /** The name of a file or folder by its index in the listing. */
  GetFilename(index: number): string | null;
  /** `GetFilename` as a task. `GetResultString()` of the task gives the result. */
  GetFilenameAsync(index: number): Task;
  /** Downloads a text in the given charset and appends it to a `StringBuilder`. */
  GetFileSb(remotePath: string, charset: string, out: StringBuilder): boolean;
  /** `GetFileSb` as a task. `GetResultBool()` of the task gives the result. */
  GetFileSbAsync(remotePath: string, charset: string, out: StringBuilder): Task;
  /** Downloads a file into a stream. */
  GetFileToStream(remotePath: string, out: Stream): boolean;
  /** `GetFileToStream` as a task. `GetResultBool()` of the task gives the result. */
  GetFileToStreamAsync(remotePath: string, out: Stream): Task;
  /** The group that a file belongs to, by its index in the listing. */
  GetGroup(index: number): string | null;
  /** `GetGroup` as a task. `GetResultString()` of the task gives the result. */
  GetGroupAsync(index: number): Task;
  /** Whether an entry of the listing is a folder. */
  GetIsDirectory(index: number): boolean;
  /** `GetIsDirectory` as a task. `GetResultBool()` of the task gives the result. */
  GetIsDirectoryAsync(index: number): Task;
  /** Whether an entry of the listing is a symbolic link. */
  GetIsSymbolicLink(index: number): boolean;
  /** `GetIsSymbolicLink` as a task. `GetResultBool()` of the task gives the result. */
  GetIsSymbolicLinkAsync(index: number): Task;
  /** When a file was last read, by its index in the listing. */
  GetLastAccessDt(index: number): QxDateTime | null;
  /** `GetLastAccessDt` as a task. `LoadTaskResult(task)` of a new `QxDateTime` takes the result. */
  GetLastAccessDtAsync(index: number): Task;
  /** When a file was last read. */
  GetLastAccessDtByName(name: string): QxDateTime | null;
  /** `GetLastAccessDtByName` as a task. `LoadTaskResult(task)` of a new `QxDateTime` takes the result. */
  GetLastAccessDtByNameAsync(name: string): Task;
  /** When a file was last read, as text. */
  GetLastAccessTimeByNameStr(name: string): string | null;
  /** `GetLastAccessTimeByNameStr` as a task. `GetResultString()` of the task gives the result. */
  GetLastAccessTimeByNameStrAsync(name: string): Task;
  /** When a file was last read, by its index in the listing, as text. */
  GetLastAccessTimeStr(index: number): string | null;
  /** `GetLastAccessTimeStr` as a task. `GetResultString()` of the task gives the result. */
  GetLastAccessTimeStrAsync(index: number): Task;
  /** When a file was last changed, by its index in the listing. */
  GetLastModDt(index: number): QxDateTime | null;
  /** `GetLastModDt` as a task. `LoadTaskResult(task)` of a new `QxDateTime` takes the result. */
  GetLastModDtAsync(index: number): Task;
  /** When a file was last changed. */
  GetLastModDtByName(name: string): QxDateTime | null;
  /** `GetLastModDtByName` as a task. `LoadTaskResult(task)` of a new `QxDateTime` takes the result. */
  GetLastModDtByNameAsync(name: string): Task;
  /** When a file was last changed, as text. */
  GetLastModifiedTimeByNameStr(name: string): string | null;
  /** `GetLastModifiedTimeByNameStr` as a task. `GetResultString()` of the task gives the result. */
  GetLastModifiedTimeByNameStrAsync(name: string): Task;
  /** When a file was last changed, by its index in the listing, as text. */
  GetLastModifiedTimeStr(index: number): string | null;
  /** `GetLastModifiedTimeStr` as a task. `GetResultString()` of the task gives the result. */
  GetLastModifiedTimeStrAsync(index: number): Task;
  /** The owner of a file by its index in the listing. */
  GetOwner(index: number): string | null;
  /** `GetOwner` as a task. `GetResultString()` of the task gives the result. */
  GetOwnerAsync(index: number): Task;
  /** The access rights of a file, such as `-rw-r--r--`, by its index in the listing. */
  GetPermissions(index: number): string | null;
  /** `GetPermissions` as a task. `GetResultString()` of the task gives the result. */
  GetPermissionsAsync(index: number): Task;
  /** How to read `GetPermissions`: `unix`, `netware`, `vms` or `mlst`. */
  GetPermType(index: number): string | null;
  /** `GetPermType` as a task. `GetResultString()` of the task gives the result. */
  GetPermTypeAsync(index: number): Task;
  /** The bytes of a remote file. */
  GetRemoteFileBinaryData(remotePath: string): Buffer;
  /** `GetRemoteFileBinaryData` as a task. `GetResultBytes()` of the task gives the result. */
  GetRemoteFileBinaryDataAsync(remotePath: string): Task;
  /** The text of a remote file in the given charset. */
  GetRemoteFileTextC(remotePath: string, charset: string): string | null;
  /** `GetRemoteFileTextC` as a task. `GetResultString()` of the task gives the result. */
  GetRemoteFileTextCAsync(remotePath: string, charset: string): Task;
  /** The text of a remote file in UTF-8. */
  GetRemoteFileTextData(remotePath: string): string | null;
  /** `GetRemoteFileTextData` as a task. `GetResultString()` of the task gives the result. */
  GetRemoteFileTextDataAsync(remotePath: string): Task;
  /** The size of a file by its index in the listing; -1 from 2 GB on. */
  GetSize(index: number): number;
  /** `GetSize` as a task. `GetResultInt()` of the task gives the result. */
  GetSizeAsync(index: number): Task;
  /** The size of a file by its index in the listing. */
  GetSize64(index: number): number;
  /** The size of a file; -1 from 2 GB on, or when there is none. */
  GetSizeByName(name: string): number;
  /** `GetSizeByName` as a task. `GetResultInt()` of the task gives the result. */
  GetSizeByNameAsync(name: string): Task;
  /** The size of a file; -1 when there is none. */
  GetSizeByName64(name: string): number;
  /** The size of a file by its index in the listing, as text. */
  GetSizeStr(index: number): string | null;
  /** `GetSizeStr` as a task. `GetResultString()` of the task gives the result. */
  GetSizeStrAsync(index: number): Task;
  /** The size of a file, as text. */
  GetSizeStrByName(name: string): string | null;
  /** `GetSizeStrByName` as a task. `GetResultString()` of the task gives the result. */
  GetSizeStrByNameAsync(name: string): Task;
  /** The certificate of the server. */
  GetSslServerCert(): Cert | null;
  /** The listing as the server writes it. */
  GetTextDirListing(pattern: string): string | null;
  /** `GetTextDirListing` as a task. `GetResultString()` of the task gives the result. */
  GetTextDirListingAsync(pattern: string): Task;
  /** The listing as XML. */
  GetXmlDirListing(pattern: string): string | null;
  /** `GetXmlDirListing` as a task. `GetResultString()` of the task gives the result. */
  GetXmlDirListingAsync(pattern: string): Task;
  /** Uploads a file in pieces, and goes on where an earlier try has ended. */
  LargeFileUpload(localPath: string, remotePath: string, chunkSize: number): boolean;
  /** `LargeFileUpload` as a task. `GetResultBool()` of the task gives the result. */
  LargeFileUploadAsync(localPath: string, remotePath: string, chunkSize: number): Task;
  /** Logs in after `ConnectOnly`. */
  LoginAfterConnectOnly(): boolean;
  /** `LoginAfterConnectOnly` as a task. `GetResultBool()` of the task gives the result. */
  LoginAfterConnectOnlyAsync(): Task;
  /** Downloads the files that fit the pattern, and gives their number; -1 when one failed. */
  MGetFiles(pattern: string, localDir: string): number;
  /** `MGetFiles` as a task. `GetResultInt()` of the task gives the result. */
  MGetFilesAsync(pattern: string, localDir: string): Task;
  /** Uploads the local files that fit the pattern, and gives their number; -1 when one failed. */
  MPutFiles(localPattern: string): number;
  /** `MPutFiles` as a task. `GetResultInt()` of the task gives the result. */
  MPutFilesAsync(localPattern: string): Task;
  /** The names that fit the pattern, as XML. */
  NlstXml(pattern: string): string | null;
  /** `NlstXml` as a task. `GetResultString()` of the task gives the result. */
  NlstXmlAsync(pattern: string): Task;
  /** Tells the server that the session goes on. */
  Noop(): boolean;
  /** `Noop` as a task. `GetResultBool()` of the task gives the result. */
  NoopAsync(): Task;
  /** Uploads a file. */
  PutFile(localPath: string, remotePath: string): boolean;
  /** `PutFile` as a task. `GetResultBool()` of the task gives the result. */
  PutFileAsync(localPath: string, remotePath: string): Task;
  /** Uploads the bytes of a `BinData`. */
  PutFileBd(bytes: BinData, remotePath: string): boolean;
  /** `PutFileBd` as a task. `GetResultBool()` of the task gives the result. */
  PutFileBdAsync(bytes: BinData, remotePath: string): Task;
  /** Uploads bytes. */
  PutFileFromBinaryData(remotePath: string, bytes: ArrayBufferView): boolean;
  /** `PutFileFromBinaryData` as a task. `GetResultBool()` of the task gives the result. */
  PutFileFromBinaryDataAsync(remotePath: string, bytes: ArrayBufferView): Task;
  /** Uploads a text in the given charset. */
  PutFileFromTextData(remotePath: string, text: string, charset: string): boolean;
  /** `PutFileFromTextData` as a task. `GetResultBool()` of the task gives the result. */
  PutFileFromTextDataAsync(remotePath: string, text: string, charset: string): Task;
  /** Uploads the text of a `StringBuilder` in the given charset. */
  PutFileSb(text: StringBuilder, charset: string, includeBom: boolean, remotePath: string): boolean;
  /** `PutFileSb` as a task. `GetResultBool()` of the task gives the result. */
  PutFileSbAsync(text: StringBuilder, charset: string, includeBom: boolean, remotePath: string): Task;
  /** Does what a plan of `CreatePlan` lists. What is done is noted in a file, so that a second try goes on there. */
  PutPlan(plan: string, doneFile: string): boolean;
  /** `PutPlan` as a task. `GetResultBool()` of the task gives the result. */
  PutPlanAsync(plan: string, doneFile: string): Task;
  /** Uploads a local folder with all that is below it into the current remote one. */
  PutTree(localDir: string): boolean;
  /** `PutTree` as a task. `GetResultBool()` of the task gives the result. */
  PutTreeAsync(localDir: string): Task;
  /** Sends a command as it is. */
  Quote(command: string): boolean;
  /** `Quote` as a task. `GetResultBool()` of the task gives the result. */
  QuoteAsync(command: string): Task;
  /** Removes an empty remote folder. */
  RemoveRemoteDir(dir: string): boolean;
  /** `RemoveRemoteDir` as a task. `GetResultBool()` of the task gives the result. */
  RemoveRemoteDirAsync(dir: string): Task;
  /** Renames or moves a remote file or folder. */
  RenameRemoteFile(from: string, to: string): boolean;
  /** `RenameRemoteFile` as a task. `GetResultBool()` of the task gives the result. */
  RenameRemoteFileAsync(from: string, to: string): Task;
  /** Sends a command and gives the reply. */
  SendCommand(command: string): string | null;
  /** `SendCommand` as a task. `GetResultString()` of the task gives the result. */
  SendCommandAsync(command: string): Task;
  /** Compresses transfers from now on. */
  SetModeZ(): boolean;
  /** `SetModeZ` as a task. `GetResultBool()` of the task gives the result. */
  SetModeZAsync(): Task;
  /** Files that are older than this are not mirrored. */
  SetOldestDateStr(date: string): void;
  /** Turns on `Microsoft-TLS-1.2-Workaround`, for some old servers, or off with `No-` before it. */
  SetOption(name: string): boolean;
  /** Sets when a remote file was last changed, with a date such as `Tue, 20 Jan 2026 10:00:00 GMT`. */
  SetRemoteFileDateTimeStr(date: string, path: string): boolean;
  /** `SetRemoteFileDateTimeStr` as a task. `GetResultBool()` of the task gives the result. */
  SetRemoteFileDateTimeStrAsync(date: string, path: string): Task;
  /** Sets when a remote file was last changed. */
  SetRemoteFileDt(time: QxDateTime, path: string): boolean;
  /** `SetRemoteFileDt` as a task. `GetResultBool()` of the task gives the result. */
  SetRemoteFileDtAsync(time: QxDateTime, path: string): Task;
  /** The same as `Password`, from a `SecureString`. */
  SetSecurePassword(password: SecureString): boolean;
  /** What the certificate of the server must have, such as `SubjectCN` with a value. */
  SetSslCertRequirement(name: string, value: string): void;
  /** The certificate, with its private key, that a server gets to see when it asks for one. A failure leaves none. */
  SetSslClientCert(cert: Cert): boolean;
  /** The client certificate with its private key from PEM, as a text or a path. */
  SetSslClientCertPem(pemOrPath: string, password: string): boolean;
  /** The client certificate with its private key from a PFX file. */
  SetSslClientCertPfx(path: string, password: string): boolean;
  /** Files are texts from now on: line ends are converted on their way. */
  SetTypeAscii(): boolean;
  /** `SetTypeAscii` as a task. `GetResultBool()` of the task gives the result. */
  SetTypeAsciiAsync(): Task;
  /** Files go over as they are, as at first. */
  SetTypeBinary(): boolean;
  /** `SetTypeBinary` as a task. `GetResultBool()` of the task gives the result. */
  SetTypeBinaryAsync(): Task;
  /** Sends a command that only this kind of server knows. */
  Site(params: string): boolean;
  /** `Site` as a task. `GetResultBool()` of the task gives the result. */
  SiteAsync(params: string): Task;
  /** Waits that many milliseconds and blocks the script meanwhile. */
  SleepMs(ms: number): void;
  /** What the server says about the session. */
  Stat(): string | null;
  /** `Stat` as a task. `GetResultString()` of the task gives the result. */
  StatAsync(): Task;
  /** Deletes remote files that the local folder does not have. */
  SyncDeleteRemote(localRoot: string): boolean;
  /** `SyncDeleteRemote` as a task. `GetResultBool()` of the task gives the result. */
  SyncDeleteRemoteAsync(localRoot: string): Task;
  /** The same as `SyncLocalTree`, without the folders below. */
  SyncLocalDir(localRoot: string, mode: number): boolean;
  /** `SyncLocalDir` as a task. `GetResultBool()` of the task gives the result. */
  SyncLocalDirAsync(localRoot: string, mode: number): Task;
  /**
   * Downloads what a local folder lacks. Mode 0 all, 1 missing, 2 missing and newer, 3 newer that exist, 5 missing
   * or of other size, 6 missing, newer or of other size.
   */
  SyncLocalTree(localRoot: string, mode: number): boolean;
  /** `SyncLocalTree` as a task. `GetResultBool()` of the task gives the result. */
  SyncLocalTreeAsync(localRoot: string, mode: number): Task;
  /**
   * Uploads what the current remote folder lacks. Mode 0 all, 1 missing, 2 missing and newer, 3 newer that exist, 4
   * missing or of other size, 5 missing, newer or of other size.
   */
  SyncRemoteTree(localRoot: string, mode: number): boolean;
  /** `SyncRemoteTree` as a task. `GetResultBool()` of the task gives the result. */
  SyncRemoteTreeAsync(localRoot: string, mode: number): Task;
  /**
   * The same as `SyncRemoteTree`, with or without the folders below. `previewOnly` sends nothing: see
   * `SyncPreview`.
   */
  SyncRemoteTree2(localRoot: string, mode: number, recurse: boolean, previewOnly: boolean): boolean;
  /** `SyncRemoteTree2` as a task. `GetResultBool()` of the task gives the result. */
  SyncRemoteTree2Async(localRoot: string, mode: number, recurse: boolean, previewOnly: boolean): Task;
  /** What kind of system the server is. */
  Syst(): string | null;
  /** `Syst` as a task. `GetResultString()` of the task gives the result. */
  SystAsync(): Task;
}

export class Global extends LoggingObject {
  AnsiCodePage: number;
  DefaultNtlmVersion: number;
  DefaultUtf8: boolean;
  DnsTimeToLive: number;
  EnableDnsCaching: boolean;
  MaxThreads: number;
  PreferIpv6: boolean;
  ThreadPoolLogPath: string;
  UsePkcsConstructedEncoding: boolean;
  DnsClearCache(): boolean;
  FinalizeThreadPool(): boolean;
  ThreadPoolLogLine(text: string): boolean;
}

export class Gzip extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  Comment: string;
  CompressionLevel: number;
  ExtraData: Buffer;
  Filename: string;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  LastModStr: string;
  UseCurrentDate: boolean;
  CompressBd(data: BinData): boolean;
  /** `CompressBd` as a task. `GetResultBool()` of the task gives the result. */
  CompressBdAsync(data: BinData): Task;
  CompressFile(inPath: string, outPath: string): boolean;
  /** `CompressFile` as a task. `GetResultBool()` of the task gives the result. */
  CompressFileAsync(inPath: string, outPath: string): Task;
  CompressFile2(inPath: string, storedName: string, outPath: string): boolean;
  /** `CompressFile2` as a task. `GetResultBool()` of the task gives the result. */
  CompressFile2Async(inPath: string, storedName: string, outPath: string): Task;
  CompressFileToMem(inPath: string): Buffer;
  /** `CompressFileToMem` as a task. `GetResultBytes()` of the task gives the result. */
  CompressFileToMemAsync(inPath: string): Task;
  CompressMemory(in_: ArrayBufferView): Buffer;
  /** `CompressMemory` as a task. `GetResultBytes()` of the task gives the result. */
  CompressMemoryAsync(in_: ArrayBufferView): Task;
  CompressMemToFile(in_: ArrayBufferView, outPath: string): boolean;
  /** `CompressMemToFile` as a task. `GetResultBool()` of the task gives the result. */
  CompressMemToFileAsync(in_: ArrayBufferView, outPath: string): Task;
  CompressString(text: string, charset: string): Buffer;
  /** `CompressString` as a task. `GetResultBytes()` of the task gives the result. */
  CompressStringAsync(text: string, charset: string): Task;
  CompressStringENC(text: string, charset: string, encoding: string): string | null;
  CompressStringToFile(text: string, charset: string, outPath: string): boolean;
  /** `CompressStringToFile` as a task. `GetResultBool()` of the task gives the result. */
  CompressStringToFileAsync(text: string, charset: string, outPath: string): Task;
  Decode(encoded: string, encoding: string): Buffer;
  DeflateStringENC(text: string, charset: string, encoding: string): string | null;
  Encode(bytes: ArrayBufferView, encoding: string): string | null;
  ExamineFile(path: string): boolean;
  ExamineMemory(in_: ArrayBufferView): boolean;
  GetDt(): QxDateTime | null;
  InflateStringENC(encoded: string, charset: string, encoding: string): string | null;
  ReadFile(path: string): Buffer;
  SetDt(time: QxDateTime): boolean;
  UncompressBd(data: BinData): boolean;
  /** `UncompressBd` as a task. `GetResultBool()` of the task gives the result. */
  UncompressBdAsync(data: BinData): Task;
  UncompressFile(inPath: string, outPath: string): boolean;
  /** `UncompressFile` as a task. `GetResultBool()` of the task gives the result. */
  UncompressFileAsync(inPath: string, outPath: string): Task;
  UncompressFileToMem(inPath: string): Buffer;
  /** `UncompressFileToMem` as a task. `GetResultBytes()` of the task gives the result. */
  UncompressFileToMemAsync(inPath: string): Task;
  UncompressFileToString(inPath: string, charset: string): string | null;
  /** `UncompressFileToString` as a task. `GetResultString()` of the task gives the result. */
  UncompressFileToStringAsync(inPath: string, charset: string): Task;
  UncompressMemory(in_: ArrayBufferView): Buffer;
  /** `UncompressMemory` as a task. `GetResultBytes()` of the task gives the result. */
  UncompressMemoryAsync(in_: ArrayBufferView): Task;
  UncompressMemToFile(in_: ArrayBufferView, outPath: string): boolean;
  /** `UncompressMemToFile` as a task. `GetResultBool()` of the task gives the result. */
  UncompressMemToFileAsync(in_: ArrayBufferView, outPath: string): Task;
  UncompressString(in_: ArrayBufferView, charset: string): string | null;
  /** `UncompressString` as a task. `GetResultString()` of the task gives the result. */
  UncompressStringAsync(in_: ArrayBufferView, charset: string): Task;
  UncompressStringENC(encoded: string, charset: string, encoding: string): string | null;
  UnTarGz(path: string, directory: string, noAbsolute: boolean): boolean;
  /** `UnTarGz` as a task. `GetResultBool()` of the task gives the result. */
  UnTarGzAsync(path: string, directory: string, noAbsolute: boolean): Task;
  WriteFile(path: string, bytes: ArrayBufferView): boolean;
  XfdlToXml(xfdl: string): string | null;
}

export class Hashtable extends TolvaneObject {
  AddFromXmlSb(xml: StringBuilder): boolean;
  AddInt(key: string, value: number): boolean;
  AddQueryParams(queryParams: string): boolean;
  AddStr(key: string, value: string): boolean;
  Clear(): void;
  ClearWithNewCapacity(capacity: number): boolean;
  Contains(key: string): boolean;
  ContainsIntKey(key: number): boolean;
  GetKeys(out: StringTable): boolean;
  LookupInt(key: string): number;
  LookupStr(key: string): string | null;
  Remove(key: string): boolean;
  ToXmlSb(out: StringBuilder): boolean;
}

export class HtmlToText extends LoggingObject {
  DecodeHtmlEntities: boolean;
  RightMargin: number;
  SuppressLinks: boolean;
  ReadFileToString(path: string, charset: string): string | null;
  ToText(html: string): string | null;
  WriteStringToFile(text: string, path: string, charset: string): boolean;
}

export class HtmlToXml extends LoggingObject {
  DropCustomTags: boolean;
  Html: string;
  Nbsp: number;
  XmlCharset: string;
  ConvertFile(htmlPath: string, xmlPath: string): boolean;
  DropTagType(name: string): void;
  DropTextFormattingTags(): void;
  ReadFile(path: string): Buffer;
  ReadFileToString(path: string, charset: string): string | null;
  SetHtmlBd(bytes: BinData): boolean;
  SetHtmlBytes(bytes: ArrayBufferView): void;
  SetHtmlFromFile(path: string): boolean;
  ToXml(): string | null;
  ToXmlSb(out: StringBuilder): boolean;
  UndropTagType(name: string): void;
  UndropTextFormattingTags(): void;
  WriteFile(path: string, bytes: ArrayBufferView): boolean;
  WriteStringToFile(text: string, path: string, charset: string): boolean;
}

/**
 * An HTTP client: pages, downloads, forms, JSON and XML services, Amazon S3. Set it up once and make many requests
 * with it: they share its settings, cookies and connections.
 */
export class Http extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /** The field `Accept` of all requests; empty removes it. */
  Accept: string;
  /** The field `Accept-Charset` of all requests; empty removes it. */
  AcceptCharset: string;
  /** The field `Accept-Language` of all requests; empty removes it. */
  AcceptLanguage: string;
  /** Tells servers that they may compress what they send, as at first. */
  AllowGzip: boolean;
  /** It is only stored: servers refuse folded lines. */
  AllowHeaderFolding: boolean;
  /** A token that goes along as `Authorization: Bearer ...`. */
  AuthToken: string;
  /** Adds the field `Host` by itself, as at first. */
  AutoAddHostHeader: boolean;
  /** The access key for Amazon S3. */
  AwsAccessKey: string;
  /** The host of the service: set it for stores that are not Amazon's. */
  AwsEndpoint: string;
  /** The region of the buckets, such as `us-west-2`. */
  AwsRegion: string;
  /** The secret key for Amazon S3. */
  AwsSecretKey: string;
  /** How requests to S3 are signed: 4, as at first, or 2. */
  AwsSignatureVersion: number;
  /** The part of the query that is signed along, such as `versionId=...`. */
  AwsSubResources: string;
  /** The most bytes to receive in a second; 0: no limit. */
  BandwidthThrottleDown: number;
  /** The most bytes to send in a second; 0: no limit. */
  BandwidthThrottleUp: number;
  /**
   * Sends the login with each request. Of the login methods one at most is on; with none, the client waits for what
   * the server asks for.
   */
  BasicAuth: boolean;
  /** The address of this machine to connect from, if it has several; empty: any. */
  ClientIpAddress: string;
  /**
   * Why the last connect failed: 0 it did not, 1 no host name, 2 unknown host, 3 no answer from DNS, 4 aborted, 6
   * time-out, 7 refused, 50 the proxy wants a login, from 100 on TLS (106: invalid certificate).
   */
  readonly ConnectFailReason: number;
  /** The field `Connection` of all requests; empty removes it. */
  Connection: string;
  /** Seconds to wait for a connection, 30 at first. */
  ConnectTimeout: number;
  /** The folder for cookies, or `memory`. Without one, cookies are neither kept nor sent. */
  CookieDir: string;
  /** Minutes for which a cached response counts as fresh when nothing else tells. */
  DefaultFreshPeriod: number;
  /** Logs in by Digest, which does not send the password. */
  DigestAuth: boolean;
  /** Takes fresh responses from the cache. It needs a cache root. */
  FetchFromCache: boolean;
  /** The URL that the last redirect led to. */
  readonly FinalRedirectUrl: string;
  /** Goes on to where a redirect points, as at first. */
  FollowRedirects: boolean;
  /**
   * 1: how long a response without an expiry date counts as fresh follows from its age (`LMFactor`); 0: it is
   * `DefaultFreshPeriod`.
   */
  FreshnessAlgorithm: number;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** Caches responses although the server wants to be asked each time. */
  IgnoreMustRevalidate: boolean;
  /** Caches responses although the server forbids it. */
  IgnoreNoCache: boolean;
  /** Keeps texts above 64 KB in `LastResponseBody`, too. */
  KeepResponseBody: boolean;
  /** The content type of the last response. */
  readonly LastContentType: string;
  /** The header of the last request, as it was sent. */
  readonly LastHeader: string;
  /** When the document changed last, such as `2015-10-21`; empty when the server doesn't say. */
  readonly LastModDate: string;
  /** The body of the last response if it is a text, also of an error page. */
  readonly LastResponseBody: string;
  /** The header of the last response. */
  readonly LastResponseHeader: string;
  /**
   * The status of the last response, such as 404; 0 when there was none, and after `QuickGetObj` and
   * `QuickRequest`.
   */
  readonly LastStatus: number;
  /** The words beside the status, such as `Not Found`. */
  readonly LastStatusText: string;
  /** The part of its age, in percent, for which a response without an expiry date counts as fresh. */
  LMFactor: number;
  /** The login for the server. */
  Login: string;
  /** The Windows domain of the login, for NTLM. */
  LoginDomain: string;
  /** How many connections are kept open for the next requests. */
  MaxConnections: number;
  /** The most minutes for which a cached response counts as fresh. */
  MaxFreshPeriod: number;
  /** The most bytes that a response may have; 0: no limit. */
  MaxResponseSize: number;
  /** Longer URLs are refused. */
  MaxUrlLen: number;
  /** Sends the header fields of a Firefox browser. */
  MimicFireFox: boolean;
  /** Sends the header fields of an Internet Explorer. */
  MimicIE: boolean;
  /** The least minutes for which a cached response counts as fresh. */
  MinFreshPeriod: number;
  /** Logs in by Negotiate, with NTLM inside. */
  NegotiateAuth: boolean;
  /** Logs in by NTLM. */
  NtlmAuth: boolean;
  /** How deep the folders below a cache root go: 0 to 2 levels. */
  NumCacheLevels: number;
  /** The number of folders that `AddCacheRoot` has added. */
  readonly NumCacheRoots: number;
  /** Signs requests with the settings that begin with `OAuth`. */
  OAuth1: boolean;
  /** The URL that the provider sends the user back to. */
  OAuthCallback: string;
  /** The key that the provider has given to your program. */
  OAuthConsumerKey: string;
  /** The secret that belongs to `OAuthConsumerKey`. */
  OAuthConsumerSecret: string;
  /** The realm in the `Authorization` field; empty: none. */
  OAuthRealm: string;
  /** `HMAC-SHA1`, `HMAC-SHA256` or `RSA-SHA1`. */
  OAuthSigMethod: string;
  /** The token of the user, or the one for the next step of the login. */
  OAuthToken: string;
  /** The secret that belongs to `OAuthToken`. */
  OAuthTokenSecret: string;
  /** The code that the provider has given to the user. */
  OAuthVerifier: string;
  /** The password for the server. */
  Password: string;
  /** What `PercentDone` counts to: 100, or up to 100000 for finer steps. */
  PercentDoneScale: number;
  /** Takes an IPv6 address where a name has both kinds. */
  PreferIpv6: boolean;
  /** How to log in to the HTTP proxy: `basic`, `digest`, `ntlm` or `negotiate`. */
  ProxyAuthMethod: string;
  /** The HTTP proxy's host name; empty: none. */
  ProxyDomain: string;
  /** The login for the HTTP proxy. */
  ProxyLogin: string;
  /** The Windows domain of the proxy login, for NTLM. */
  ProxyLoginDomain: string;
  /** The password for the HTTP proxy. */
  ProxyPassword: string;
  /** The port of the HTTP proxy, 80 at first. */
  ProxyPort: number;
  /** Seconds without a byte from the server after which a call gives up, 60 at first. */
  ReadTimeout: number;
  /** The verb that follows a redirect with the status 302, `GET` at first. */
  RedirectVerb: string;
  /** The field `Referer` of all requests; empty removes it. */
  Referer: string;
  /** Responses of another type are refused; empty: any type. */
  RequiredContentType: string;
  /** Connects only to servers that prove their name with a valid certificate. It is off at first. */
  RequireSslCertVerify: boolean;
  /** Talks to S3 over TLS, as at first. */
  S3Ssl: boolean;
  /** Keeps the cookies that servers set, as at first. It needs a `CookieDir`. */
  SaveCookies: boolean;
  /** How many bytes are sent at once. */
  SendBufferSize: number;
  /** Sends cookies back, as at first. It needs a `CookieDir`. */
  SendCookies: boolean;
  /** A file to which all that is sent and received is appended. It shows passwords, too. */
  SessionLogFilename: string;
  /** The SOCKS proxy to connect through. It is used when `SocksVersion` is set. */
  SocksHostname: string;
  /** The password for the SOCKS proxy, which only version 5 takes. */
  SocksPassword: string;
  /** The port of the SOCKS proxy, 1080 at first. */
  SocksPort: number;
  /** The login for the SOCKS proxy; empty: none. */
  SocksUsername: string;
  /** 4 or 5; 0: no SOCKS proxy. */
  SocksVersion: number;
  /** The size of the system's receive buffer in bytes. Better leave it to the system, unless you have measured. */
  SoRcvBuf: number;
  /** The size of the system's send buffer in bytes. Better leave it to the system, unless you have measured. */
  SoSndBuf: number;
  /**
   * Names of the cipher suites to offer, with commas between; `best-practices` leaves out the weak ones. Empty:
   * all.
   */
  SslAllowedCiphers: string;
  /** The versions of TLS to use, such as `TLS 1.2 or higher` or `TLS 1.1`; what is unknown means `default`. */
  SslProtocol: string;
  /** A file into which response bodies go in place of the memory. */
  StreamResponseBodyPath: string;
  /** The cipher suite that the connection uses. */
  readonly TlsCipherSuite: string;
  /**
   * The public keys that the server may have: hash, encoding and fingerprints, such as `sha256, base64, K87o...`.
   * Empty: any.
   */
  TlsPinSet: string;
  /** The version of TLS that the connection uses. */
  readonly TlsVersion: string;
  /** Keywords that change rare details of this object; empty at first. */
  UncommonOptions: string;
  /** Puts responses into the cache. It needs a cache root. */
  UpdateCache: boolean;
  /** Without a proxy of its own, uses the one that the environment of the process names. */
  UseIEProxy: boolean;
  /** What the client calls itself. */
  UserAgent: string;
  /** Whether the last request was redirected. */
  readonly WasRedirected: boolean;
  /** Adds a folder for the cache. With several, the files are spread over them. */
  AddCacheRoot(directory: string): void;
  /** Removes the fields of `SetRequestHeader`. */
  ClearHeaders(): void;
  /** Forgets the cookies that are kept in memory. */
  ClearInMemoryCookies(): void;
  /** Forgets the variables of `SetUrlVar`. */
  ClearUrlVars(): void;
  /** Closes the connections that are kept for the next requests. */
  CloseAllConnections(): boolean;
  /** `CloseAllConnections` as a task. `GetResultBool()` of the task gives the result. */
  CloseAllConnectionsAsync(): Task;
  /** Makes the question to an OCSP responder, whether certificates were revoked. */
  CreateOcspRequest(description: JsonObject, out: BinData): boolean;
  /** Makes the question to a time-stamp authority, for the hash of your document. */
  CreateTimestampRequest(hashAlgorithm: string, hash: string, policyOid: string, addNonce: boolean, requestTsaCert: boolean, out: BinData): boolean;
  /** Forgets the addresses of hosts: the next connect asks again. */
  DnsCacheClear(): void;
  /** Fetches a file. What came before a failure stays: `ResumeDownload` goes on from there. */
  Download(url: string, path: string): boolean;
  /** `Download` as a task. `GetResultBool()` of the task gives the result. */
  DownloadAsync(url: string, path: string): Task;
  /** Fetches a file and appends it to one that is there. */
  DownloadAppend(url: string, path: string): boolean;
  /** `DownloadAppend` as a task. `GetResultBool()` of the task gives the result. */
  DownloadAppendAsync(url: string, path: string): Task;
  /** Fetches a file into a `BinData`, in place of what it holds. */
  DownloadBd(url: string, out: BinData): boolean;
  /** `DownloadBd` as a task. `GetResultBool()` of the task gives the result. */
  DownloadBdAsync(url: string, out: BinData): Task;
  /** Fetches a file and gives only its hash. */
  DownloadHash(url: string, hashAlgorithm: string, encoding: string): string | null;
  /** `DownloadHash` as a task. `GetResultString()` of the task gives the result. */
  DownloadHashAsync(url: string, hashAlgorithm: string, encoding: string): Task;
  /** Fetches a text and appends it to a `StringBuilder`. `charset` counts when the server names none. */
  DownloadSb(url: string, charset: string, out: StringBuilder): boolean;
  /** `DownloadSb` as a task. `GetResultBool()` of the task gives the result. */
  DownloadSbAsync(url: string, charset: string, out: StringBuilder): Task;
  /** The URL to which an HTML page sends the browser on. */
  ExtractMetaRefreshUrl(html: string): string | null;
  /** An access token for a service account of Google's, whose key the certificate has. */
  G_SvcOauthAccessToken(iss: string, scope: string, sub: string, numSec: number, cert: Cert): string | null;
  /** `G_SvcOauthAccessToken` as a task. `GetResultString()` of the task gives the result. */
  G_SvcOauthAccessTokenAsync(iss: string, scope: string, sub: string, numSec: number, cert: Cert): Task;
  /** The same, with claims of your own: `iss`, `scope`, `sub`, `aud`. */
  G_SvcOauthAccessToken2(claims: Hashtable, numSec: number, cert: Cert): string | null;
  /** `G_SvcOauthAccessToken2` as a task. `GetResultString()` of the task gives the result. */
  G_SvcOauthAccessToken2Async(claims: Hashtable, numSec: number, cert: Cert): Task;
  /** The time now, in the form that HTTP uses. */
  GenTimeStamp(): string | null;
  /** The path of a cache root. */
  GetCacheRoot(index: number): string | null;
  /** The cookies for a host, as XML. */
  GetCookieXml(domain: string): string | null;
  /** The host in a URL. */
  GetDomain(url: string): string | null;
  /** Fetches only the header. */
  GetHead(url: string): HttpResponse | null;
  /** `GetHead` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  GetHeadAsync(url: string): Task;
  /** The value of a field that goes along with requests. */
  GetRequestHeader(name: string): string | null;
  /** The certificate that a server shows. */
  GetServerSslCert(host: string, port: number): Cert | null;
  /** `GetServerSslCert` as a task. `LoadTaskResult(task)` of a new `Cert` takes the result. */
  GetServerSslCertAsync(host: string, port: number): Task;
  /** The path in a URL. */
  GetUrlPath(url: string): string | null;
  /** Whether there is such a field. */
  HasRequestHeader(name: string): boolean;
  /** Takes the answer of an OCSP responder apart. Gives its status, 0 for a good answer, or -1. */
  ParseOcspReply(reply: BinData, out: JsonObject): number;
  /**
   * Sends bytes with any verb. `md5` adds a checksum field, `gzip` compresses the body. When nobody answers, the
   * response has the status 0.
   */
  PBinary(verb: string, url: string, body: ArrayBufferView, contentType: string, md5: boolean, gzip: boolean): HttpResponse | null;
  /** `PBinary` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  PBinaryAsync(verb: string, url: string, body: ArrayBufferView, contentType: string, md5: boolean, gzip: boolean): Task;
  /** The same as `PBinary`, with the bytes of a `BinData`. */
  PBinaryBd(verb: string, url: string, body: BinData, contentType: string, md5: boolean, gzip: boolean): HttpResponse | null;
  /** `PBinaryBd` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  PBinaryBdAsync(verb: string, url: string, body: BinData, contentType: string, md5: boolean, gzip: boolean): Task;
  /** Posts bytes and gives the text of the answer. `md5` adds a checksum field, `gzip` compresses the body. */
  PostBinary(url: string, body: ArrayBufferView, contentType: string, md5: boolean, gzip: boolean): string | null;
  /** `PostBinary` as a task. `GetResultString()` of the task gives the result. */
  PostBinaryAsync(url: string, body: ArrayBufferView, contentType: string, md5: boolean, gzip: boolean): Task;
  /** Posts JSON as `application/json`. */
  PostJson(url: string, json: string): HttpResponse | null;
  /** `PostJson` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  PostJsonAsync(url: string, json: string): Task;
  /** Posts JSON with a content type of your own. */
  PostJson2(url: string, contentType: string, json: string): HttpResponse | null;
  /** `PostJson2` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  PostJson2Async(url: string, contentType: string, json: string): Task;
  /** Posts a `JsonObject`. */
  PostJson3(url: string, contentType: string, json: JsonObject): HttpResponse | null;
  /** `PostJson3` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  PostJson3Async(url: string, contentType: string, json: JsonObject): Task;
  /** Posts the parameters of a request as a form. */
  PostUrlEncoded(url: string, request: HttpRequest): HttpResponse | null;
  /** `PostUrlEncoded` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  PostUrlEncodedAsync(url: string, request: HttpRequest): Task;
  /** Posts XML in the given charset. */
  PostXml(url: string, xml: string, charset: string): HttpResponse | null;
  /** `PostXml` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  PostXmlAsync(url: string, xml: string, charset: string): Task;
  /** Sends a text with any verb, in the given charset. When nobody answers, the response has the status 0. */
  PText(verb: string, url: string, text: string, charset: string, contentType: string, md5: boolean, gzip: boolean): HttpResponse | null;
  /** `PText` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  PTextAsync(verb: string, url: string, text: string, charset: string, contentType: string, md5: boolean, gzip: boolean): Task;
  /** The same as `PText`, with the text of a `StringBuilder`. */
  PTextSb(verb: string, url: string, text: StringBuilder, charset: string, contentType: string, md5: boolean, gzip: boolean): HttpResponse | null;
  /** `PTextSb` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  PTextSbAsync(verb: string, url: string, text: StringBuilder, charset: string, contentType: string, md5: boolean, gzip: boolean): Task;
  /** Puts bytes and gives the text of the answer. `md5` adds a checksum field, `gzip` compresses the body. */
  PutBinary(url: string, body: ArrayBufferView, contentType: string, md5: boolean, gzip: boolean): string | null;
  /** `PutBinary` as a task. `GetResultString()` of the task gives the result. */
  PutBinaryAsync(url: string, body: ArrayBufferView, contentType: string, md5: boolean, gzip: boolean): Task;
  /** Puts a text, in the given charset, and gives the text of the answer. */
  PutText(url: string, text: string, charset: string, contentType: string, md5: boolean, gzip: boolean): string | null;
  /** `PutText` as a task. `GetResultString()` of the task gives the result. */
  PutTextAsync(url: string, text: string, charset: string, contentType: string, md5: boolean, gzip: boolean): Task;
  /** Sends a DELETE request and gives the text of the answer. */
  QuickDeleteStr(url: string): string | null;
  /** `QuickDeleteStr` as a task. `GetResultString()` of the task gives the result. */
  QuickDeleteStrAsync(url: string): Task;
  /** Fetches bytes. A status from 400 on is a failure. */
  QuickGet(url: string): Buffer;
  /** `QuickGet` as a task. `GetResultBytes()` of the task gives the result. */
  QuickGetAsync(url: string): Task;
  /** Fetches bytes into a `BinData`. */
  QuickGetBd(url: string, out: BinData): boolean;
  /** `QuickGetBd` as a task. `GetResultBool()` of the task gives the result. */
  QuickGetBdAsync(url: string, out: BinData): Task;
  /** Fetches a page with its header. It succeeds whatever the status is: look at its `StatusCode`. */
  QuickGetObj(url: string): HttpResponse | null;
  /** `QuickGetObj` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  QuickGetObjAsync(url: string): Task;
  /** Fetches a text into a `StringBuilder`. */
  QuickGetSb(url: string, out: StringBuilder): boolean;
  /** `QuickGetSb` as a task. `GetResultBool()` of the task gives the result. */
  QuickGetSbAsync(url: string, out: StringBuilder): Task;
  /** Fetches a text. A status from 400 on is a failure: `LastStatus` and `LastResponseBody` tell more. */
  QuickGetStr(url: string): string | null;
  /** `QuickGetStr` as a task. `GetResultString()` of the task gives the result. */
  QuickGetStrAsync(url: string): Task;
  /** Sends a PUT request without a body and gives the text of the answer. */
  QuickPutStr(url: string): string | null;
  /** `QuickPutStr` as a task. `GetResultString()` of the task gives the result. */
  QuickPutStrAsync(url: string): Task;
  /** Sends a request without a body, with any verb. */
  QuickRequest(verb: string, url: string): HttpResponse | null;
  /** `QuickRequest` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  QuickRequestAsync(verb: string, url: string): Task;
  /** Removes a field that goes along with requests. */
  RemoveRequestHeader(name: string): void;
  /** The request that `QuickGetStr` would send. Nothing is sent. */
  RenderGet(url: string): string | null;
  /** Fetches what a file still lacks, or all of it when there is no file yet. */
  ResumeDownload(url: string, path: string): boolean;
  /** `ResumeDownload` as a task. `GetResultBool()` of the task gives the result. */
  ResumeDownloadAsync(url: string, path: string): Task;
  /** Fetches what a `BinData` still lacks of the file. */
  ResumeDownloadBd(url: string, out: BinData): boolean;
  /** `ResumeDownloadBd` as a task. `GetResultBool()` of the task gives the result. */
  ResumeDownloadBdAsync(url: string, out: BinData): Task;
  /** Makes a bucket. */
  S3_CreateBucket(bucket: string): boolean;
  /** `S3_CreateBucket` as a task. `GetResultBool()` of the task gives the result. */
  S3_CreateBucketAsync(bucket: string): Task;
  /** Deletes an empty bucket. */
  S3_DeleteBucket(bucket: string): boolean;
  /** `S3_DeleteBucket` as a task. `GetResultBool()` of the task gives the result. */
  S3_DeleteBucketAsync(bucket: string): Task;
  /** Deletes many objects with one request. */
  S3_DeleteMultipleObjects(bucket: string, names: StringArray): HttpResponse | null;
  /** `S3_DeleteMultipleObjects` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  S3_DeleteMultipleObjectsAsync(bucket: string, names: StringArray): Task;
  /** Deletes an object. */
  S3_DeleteObject(bucket: string, name: string): boolean;
  /** `S3_DeleteObject` as a task. `GetResultBool()` of the task gives the result. */
  S3_DeleteObjectAsync(bucket: string, name: string): Task;
  /** Fetches an object into a `BinData`. */
  S3_DownloadBd(bucket: string, name: string, out: BinData): boolean;
  /** `S3_DownloadBd` as a task. `GetResultBool()` of the task gives the result. */
  S3_DownloadBdAsync(bucket: string, name: string, out: BinData): Task;
  /** The bytes of an object. */
  S3_DownloadBytes(bucket: string, name: string): Buffer;
  /** `S3_DownloadBytes` as a task. `GetResultBytes()` of the task gives the result. */
  S3_DownloadBytesAsync(bucket: string, name: string): Task;
  /** Fetches an object into a file. */
  S3_DownloadFile(bucket: string, name: string, path: string): boolean;
  /** `S3_DownloadFile` as a task. `GetResultBool()` of the task gives the result. */
  S3_DownloadFileAsync(bucket: string, name: string, path: string): Task;
  /** The text of an object. */
  S3_DownloadString(bucket: string, name: string, charset: string): string | null;
  /** `S3_DownloadString` as a task. `GetResultString()` of the task gives the result. */
  S3_DownloadStringAsync(bucket: string, name: string, charset: string): Task;
  /** 1 when there is such an object, 0 when there is none, -1 when nobody knows. */
  S3_FileExists(bucket: string, name: string): number;
  /** `S3_FileExists` as a task. `GetResultInt()` of the task gives the result. */
  S3_FileExistsAsync(bucket: string, name: string): Task;
  /** A URL with which anybody can fetch the object until it expires, with a signature of version 2. */
  S3_GenerateUrl(bucket: string, path: string, expires: QxDateTime): string | null;
  /** A URL with which anybody can fetch the object for that many seconds, with a signature of version 4. */
  S3_GenerateUrlV4(useHttps: boolean, bucket: string, path: string, numSeconds: number, service: string): string | null;
  /** The objects of a bucket, as XML. Parameters may follow the name: `bucket?prefix=a&max-keys=50`. */
  S3_ListBucketObjects(bucketAndQuery: string): string | null;
  /** `S3_ListBucketObjects` as a task. `GetResultString()` of the task gives the result. */
  S3_ListBucketObjectsAsync(bucketAndQuery: string): Task;
  /** The list of your buckets, as XML. */
  S3_ListBuckets(): string | null;
  /** `S3_ListBuckets` as a task. `GetResultString()` of the task gives the result. */
  S3_ListBucketsAsync(): Task;
  /** Stores the bytes of a `BinData` as an object. */
  S3_UploadBd(bytes: BinData, contentType: string, bucket: string, name: string): boolean;
  /** `S3_UploadBd` as a task. `GetResultBool()` of the task gives the result. */
  S3_UploadBdAsync(bytes: BinData, contentType: string, bucket: string, name: string): Task;
  /** Stores bytes as an object. */
  S3_UploadBytes(bytes: ArrayBufferView, contentType: string, bucket: string, name: string): boolean;
  /** `S3_UploadBytes` as a task. `GetResultBool()` of the task gives the result. */
  S3_UploadBytesAsync(bytes: ArrayBufferView, contentType: string, bucket: string, name: string): Task;
  /** Stores a file as an object. */
  S3_UploadFile(path: string, contentType: string, bucket: string, name: string): boolean;
  /** `S3_UploadFile` as a task. `GetResultBool()` of the task gives the result. */
  S3_UploadFileAsync(path: string, contentType: string, bucket: string, name: string): Task;
  /** Stores a text as an object, in the given charset. */
  S3_UploadString(text: string, charset: string, contentType: string, bucket: string, name: string): boolean;
  /** `S3_UploadString` as a task. `GetResultBool()` of the task gives the result. */
  S3_UploadStringAsync(text: string, charset: string, contentType: string, bucket: string, name: string): Task;
  /** Replaces the cookies for a host by those in the XML. */
  SetCookieXml(domain: string, xml: string): boolean;
  /** The private key for `RSA-SHA1`. */
  SetOAuthRsaKey(key: PrivateKey): boolean;
  /** A field that goes along with all requests but those made of an `HttpRequest`. An empty value removes it. */
  SetRequestHeader(name: string, value: string): void;
  /** The same as `Password`, from a `SecureString`. */
  SetSecurePassword(password: SecureString): boolean;
  /** The certificate, with its private key, that a server gets to see when it asks for one. A failure leaves none. */
  SetSslClientCert(cert: Cert): boolean;
  /** The client certificate with its private key from PEM, as a text or a path. */
  SetSslClientCertPem(pemOrPath: string, password: string): boolean;
  /** The client certificate with its private key from a PFX file. */
  SetSslClientCertPfx(path: string, password: string): boolean;
  /** `{$name}` in URLs will stand for the value. */
  SetUrlVar(name: string, value: string): boolean;
  /** Logs in to SharePoint Online. `extraInfo` is not used: hand over any object. */
  SharePointOnlineAuth(siteUrl: string, login: string, password: SecureString, extraInfo: object): boolean;
  /** `SharePointOnlineAuth` as a task. `GetResultBool()` of the task gives the result. */
  SharePointOnlineAuthAsync(siteUrl: string, login: string, password: SecureString, extraInfo: object): Task;
  /** Waits that many milliseconds and blocks the script meanwhile. */
  SleepMs(ms: number): void;
  /** Sends a request to a host. `domain` is a host name, not a URL. */
  SynchronousRequest(domain: string, port: number, ssl: boolean, request: HttpRequest): HttpResponse | null;
  /** `SynchronousRequest` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  SynchronousRequestAsync(domain: string, port: number, ssl: boolean, request: HttpRequest): Task;
  /** Decodes a percent-encoded text. */
  UrlDecode(text: string): string | null;
  /** Percent-encodes a text for a URL. */
  UrlEncode(text: string): string | null;
  /** Checks the answer of a time-stamp authority. Gives its status, 0 or 1 for a good one, or a number below 0. */
  VerifyTimestampReply(reply: BinData, tsaCert: Cert): number;
  /** Posts an XML-RPC call and gives the answer. */
  XmlRpc(url: string, xml: string): string | null;
  /** `XmlRpc` as a task. `GetResultString()` of the task gives the result. */
  XmlRpcAsync(url: string, xml: string): Task;
  /** The same as `XmlRpc`, with PUT. */
  XmlRpcPut(url: string, xml: string): string | null;
  /** `XmlRpcPut` as a task. `GetResultString()` of the task gives the result. */
  XmlRpcPutAsync(url: string, xml: string): Task;
}

/**
 * A request with a verb, header fields, parameters, a body or an upload, which `Http` sends. Its parameters go into
 * the URL for GET, HEAD and DELETE, and whenever there is also a body; else they are the body.
 */
export class HttpRequest extends LoggingObject {
  /** The line that parts the pieces of a `multipart` body; empty: one is made. */
  Boundary: string;
  /** The charset of parameters and texts, `utf-8` for most services. */
  Charset: string;
  /**
   * The content type of the body. Set `application/x-www-form-urlencoded` yourself for a form: it is empty at
   * first.
   */
  ContentType: string;
  /** All header fields at once, but for the content type. */
  EntireHeader: string;
  /** The method of the request, such as `GET` or `POST`. */
  HttpVerb: string;
  /** `1.1`, or `1.0` for old servers. */
  HttpVersion: string;
  /** The number of header fields. */
  readonly NumHeaderFields: number;
  /** The number of parameters, with the parts of an upload. */
  readonly NumParams: number;
  /** The path that the request asks for, with or without a query. */
  Path: string;
  /** Names the charset in the field `Content-Type`. */
  SendCharset: boolean;
  /** Adds the bytes of a `BinData` as a file to an upload. */
  AddBdForUpload(name: string, fileName: string, bytes: BinData, contentType: string): boolean;
  /** Adds bytes as a file to an upload. */
  AddBytesForUpload(name: string, fileName: string, bytes: ArrayBufferView): boolean;
  /** Adds bytes as a file with a content type to an upload. */
  AddBytesForUpload2(name: string, fileName: string, bytes: ArrayBufferView, contentType: string): boolean;
  /** Adds a file to an upload. It is read when the request is sent. */
  AddFileForUpload(name: string, path: string): boolean;
  /** Adds a file with a content type to an upload. It is read when the request is sent. */
  AddFileForUpload2(name: string, path: string, contentType: string): boolean;
  /** Sets a header field. */
  AddHeader(name: string, value: string): void;
  /** Adds the parameters `Timestamp` and `Signature` (HMAC-SHA256) that a marketplace asks for. */
  AddMwsSignature(domain: string, secretKey: string): boolean;
  /** Adds a parameter. Give it plain text: it is encoded on its way. */
  AddParam(name: string, value: string): void;
  /** Adds a text as a file to an upload, in the given charset. */
  AddStringForUpload(name: string, fileName: string, text: string, charset: string): boolean;
  /** Adds a text as a file with a content type to an upload, in the given charset. */
  AddStringForUpload2(name: string, fileName: string, text: string, charset: string, contentType: string): boolean;
  /** Sets a header field of a part of an upload. */
  AddSubHeader(index: number, name: string, value: string): boolean;
  /** Writes the request, as it would be sent, to a file. */
  GenerateRequestFile(path: string): boolean;
  /** The request as it would be sent, to a server called "domain". */
  GenerateRequestText(): string | null;
  /** The value of a header field. */
  GetHeaderField(name: string): string | null;
  /** The name of a header field by its index. */
  GetHeaderName(index: number): string | null;
  /** The value of a header field by its index. */
  GetHeaderValue(index: number): string | null;
  /** The value of a parameter. */
  GetParam(name: string): string | null;
  /** The name of a parameter by its index. */
  GetParamName(index: number): string | null;
  /** The value of a parameter by its index. */
  GetParamValue(index: number): string | null;
  /** All parameters as they stand in a URL: `a=1&b=2`. */
  GetUrlEncodedParams(): string | null;
  /** The bytes of a `BinData` become the body. */
  LoadBodyFromBd(bytes: BinData): boolean;
  /** Bytes become the body. */
  LoadBodyFromBytes(bytes: ArrayBufferView): boolean;
  /** The content of a file becomes the body. It is read now. */
  LoadBodyFromFile(path: string): boolean;
  /** The text of a `StringBuilder` becomes the body, in the given charset. */
  LoadBodyFromSb(text: StringBuilder, charset: string): boolean;
  /** A text becomes the body, in the given charset. */
  LoadBodyFromString(text: string, charset: string): boolean;
  /** Removes all parameters. */
  RemoveAllParams(): void;
  /** Removes a header field. */
  RemoveHeader(name: string): boolean;
  /** Removes a parameter. */
  RemoveParam(name: string): void;
  /** Takes path and parameters from a URL, in place of those that are there. */
  SetFromUrl(url: string): void;
  /** A file becomes the body. It is read when the request is sent, so it may be larger than the memory. */
  StreamBodyFromFile(path: string): boolean;
  /** A piece of a file becomes the body. The numbers are texts, since they may be large. */
  StreamChunkFromFile(path: string, offset: string, numBytes: string): boolean;
}

/** What a web server has answered: status, header, cookies and body. */
export class HttpResponse extends LoggingObject {
  /** The body as bytes. */
  readonly Body: Buffer;
  /** The body in the encoding quoted-printable. */
  readonly BodyQP: string;
  /** The body as text, by the charset that the header or the document itself names. */
  readonly BodyStr: string;
  /** The charset that the header names, or `us-ascii`. */
  readonly Charset: string;
  /** The length of the body that the server has announced; 2147483647 stands for more. */
  readonly ContentLength: number;
  /** The date that the server gives, or now. */
  readonly DateStr: string;
  /** The host that has answered. */
  readonly Domain: string;
  /** The URL that the last redirect led to; empty: there was none. */
  readonly FinalRedirectUrl: string;
  /** The header and the body as text. */
  readonly FullMime: string;
  /** The header fields, without the status line. */
  readonly Header: string;
  /** The number of cookies that the response sets. */
  readonly NumCookies: number;
  /** The number of header fields. */
  readonly NumHeaderFields: number;
  /** The status, such as 200 or 404; 0: nobody has answered. */
  readonly StatusCode: number;
  /** The first line of the response, such as `HTTP/1.1 200 OK`. */
  readonly StatusLine: string;
  /** The words beside the status, such as `Not Found`. */
  readonly StatusText: string;
  /** Puts the body into a `BinData`, in place of what it holds. */
  GetBodyBd(out: BinData): boolean;
  /** Puts the text of the body into a `StringBuilder`, in place of what it holds. */
  GetBodySb(out: StringBuilder): boolean;
  /** The hosts that a cookie is for. */
  GetCookieDomain(index: number): string | null;
  /** When a cookie ends. */
  GetCookieExpiresStr(index: number): string | null;
  /** The name of a cookie by its index. */
  GetCookieName(index: number): string | null;
  /** The paths that a cookie is for. */
  GetCookiePath(index: number): string | null;
  /** The value of a cookie by its index. */
  GetCookieValue(index: number): string | null;
  /** The value of a header field. */
  GetHeaderField(name: string): string | null;
  /** An attribute in a header field, such as `charset` in `Content-Type`. */
  GetHeaderFieldAttr(field: string, attribute: string): string | null;
  /** The name of a header field by its index. */
  GetHeaderName(index: number): string | null;
  /** The value of a header field by its index. */
  GetHeaderValue(index: number): string | null;
  /** Takes over the object that a finished task has made; `LastMethodSuccess` stays false. */
  LoadTaskResult(task: Task): void;
  /** Writes the body to a file as it came. */
  SaveBodyBinary(path: string): boolean;
  /** Writes the body to a file with line ends of one kind: CR LF, or LF alone. */
  SaveBodyText(crlf: boolean, path: string): boolean;
  /** The value of a parameter in a text such as `a=1&b=2`. */
  UrlEncParamValue(encodedParams: string, name: string): string | null;
}

/**
 * Reads and sorts e-mails on an IMAP server: connect, log in, select a mailbox, fetch. Where `bUid` is true, a
 * `msgId` is a UID, which lasts; else a number that counts for one session.
 */
export class Imap extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /** What is appended counts as read, as at first. */
  AppendSeen: boolean;
  /** The UID of the message that was appended last, if the server tells it. */
  readonly AppendUid: number;
  /** `LOGIN`, as at first, `PLAIN`, `CRAM-MD5`, `DIGEST-MD5`, `NTLM` or `XOAUTH2`, which takes a token as password. */
  AuthMethod: string;
  /** The user to act for, with `PLAIN`. */
  AuthzId: string;
  /** E-mails come with their attachments, as at first. Else `FetchAttachment` gets them one by one. */
  AutoDownloadAttachments: boolean;
  /** Mends ports and TLS settings that contradict each other, as at first. The changes stay. */
  AutoFix: boolean;
  /** The address of this machine to connect from, if it has several; empty: any. */
  ClientIpAddress: string;
  /** The host of the connection. */
  readonly ConnectedToHost: string;
  /** Seconds to wait for a connection, 30 at first. */
  ConnectTimeout: number;
  /** The Windows domain of the login, for NTLM. */
  Domain: string;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** How to log in to the HTTP proxy: `basic`, `digest`, `ntlm` or `negotiate`. */
  HttpProxyAuthMethod: string;
  /** The Windows domain of the proxy login, for NTLM. */
  HttpProxyDomain: string;
  /** The HTTP proxy to connect through; empty: none. */
  HttpProxyHostname: string;
  /** The password for the HTTP proxy. */
  HttpProxyPassword: string;
  /** The port of the HTTP proxy, 80 at first. */
  HttpProxyPort: number;
  /** The login for the HTTP proxy. */
  HttpProxyUsername: string;
  /** Keeps what is said in `SessionLog`. */
  KeepSessionLog: boolean;
  /** The message that was appended last. */
  readonly LastAppendedMime: string;
  /** The last command that was sent. */
  readonly LastCommand: string;
  /** The first line that the server said to the last append. */
  readonly LastIntermediateResponse: string;
  /** What the server has answered to the last command. */
  readonly LastResponse: string;
  /** The word in brackets of the last answer, such as `TRYCREATE`. */
  readonly LastResponseCode: string;
  /** The login of the session. */
  readonly LoggedInUser: string;
  /** The number of messages in the selected mailbox. */
  readonly NumMessages: number;
  /** Fetched messages do not count as read. */
  PeekMode: boolean;
  /** What `PercentDone` counts to: 100, or up to 100000 for finer steps. */
  PercentDoneScale: number;
  /** The port of the server: 143, or 993 with `Ssl`. */
  Port: number;
  /** Takes an IPv6 address where a name has both kinds. */
  PreferIpv6: boolean;
  /** Seconds without a byte from the server after which a call gives up, 60 at first. */
  ReadTimeout: number;
  /** Connects only to servers that prove their name with a valid certificate. It is off at first. */
  RequireSslCertVerify: boolean;
  /** The charset of searches, `UTF-8` at first. */
  SearchCharset: string;
  /** The selected mailbox. */
  readonly SelectedMailbox: string;
  /** It is only stored. */
  SendBufferSize: number;
  /** What stands between a mailbox and one below it, such as `/`. The server tells it. */
  SeparatorChar: string;
  /** What was said, if `KeepSessionLog` is on. */
  readonly SessionLog: string;
  /** The SOCKS proxy to connect through. It is used when `SocksVersion` is set. */
  SocksHostname: string;
  /** The password for the SOCKS proxy, which only version 5 takes. */
  SocksPassword: string;
  /** The port of the SOCKS proxy, 1080 at first. */
  SocksPort: number;
  /** The login for the SOCKS proxy; empty: none. */
  SocksUsername: string;
  /** 4 or 5; 0: no SOCKS proxy. */
  SocksVersion: number;
  /** The size of the system's receive buffer in bytes. Better leave it to the system, unless you have measured. */
  SoRcvBuf: number;
  /** The size of the system's send buffer in bytes. Better leave it to the system, unless you have measured. */
  SoSndBuf: number;
  /** Uses TLS from the start, on port 993. */
  Ssl: boolean;
  /**
   * Names of the cipher suites to offer, with commas between; `best-practices` leaves out the weak ones. Empty:
   * all.
   */
  SslAllowedCiphers: string;
  /** The versions of TLS to use, such as `TLS 1.2 or higher` or `TLS 1.1`; what is unknown means `default`. */
  SslProtocol: string;
  /** Whether the server has proved its name. */
  readonly SslServerCertVerified: boolean;
  /** Begins TLS after the connect, on port 143. Without TLS the connect fails. */
  StartTls: boolean;
  /** The cipher suite that the connection uses. */
  readonly TlsCipherSuite: string;
  /**
   * The public keys that the server may have: hash, encoding and fingerprints, such as `sha256, base64, K87o...`.
   * Empty: any.
   */
  TlsPinSet: string;
  /** The version of TLS that the connection uses. */
  readonly TlsVersion: string;
  /** The UID that the next new message will get. */
  readonly UidNext: number;
  /** While this number stays the same, UIDs mean the same messages. */
  readonly UidValidity: number;
  /** Certificates and keys for decrypting, from the bytes of a PFX file. */
  AddPfxSourceData(pfx: ArrayBufferView, password: string): boolean;
  /** Certificates and keys for decrypting, from a PFX file. */
  AddPfxSourceFile(path: string, password: string): boolean;
  /** Puts an e-mail into a mailbox. */
  AppendMail(mailbox: string, email: Email): boolean;
  /** `AppendMail` as a task. `GetResultBool()` of the task gives the result. */
  AppendMailAsync(mailbox: string, email: Email): Task;
  /** Puts a message into a mailbox, from MIME text. */
  AppendMime(mailbox: string, mime: string): boolean;
  /** `AppendMime` as a task. `GetResultBool()` of the task gives the result. */
  AppendMimeAsync(mailbox: string, mime: string): Task;
  /** Puts a message into a mailbox, with the date of its arrival. */
  AppendMimeWithDateStr(mailbox: string, mime: string, date: string): boolean;
  /** `AppendMimeWithDateStr` as a task. `GetResultBool()` of the task gives the result. */
  AppendMimeWithDateStrAsync(mailbox: string, mime: string, date: string): Task;
  /** Puts a message into a mailbox, with its flags. */
  AppendMimeWithFlags(mailbox: string, mime: string, seen: boolean, flagged: boolean, answered: boolean, draft: boolean): boolean;
  /** `AppendMimeWithFlags` as a task. `GetResultBool()` of the task gives the result. */
  AppendMimeWithFlagsAsync(mailbox: string, mime: string, seen: boolean, flagged: boolean, answered: boolean, draft: boolean): Task;
  /** Puts a message from a `StringBuilder` into a mailbox, with its flags. */
  AppendMimeWithFlagsSb(mailbox: string, mime: StringBuilder, seen: boolean, flagged: boolean, answered: boolean, draft: boolean): boolean;
  /** `AppendMimeWithFlagsSb` as a task. `GetResultBool()` of the task gives the result. */
  AppendMimeWithFlagsSbAsync(mailbox: string, mime: StringBuilder, seen: boolean, flagged: boolean, answered: boolean, draft: boolean): Task;
  /** What the server can do, in its own words. */
  Capability(): string | null;
  /** `Capability` as a task. `GetResultString()` of the task gives the result. */
  CapabilityAsync(): Task;
  /** Whether there is a connection. It sends nothing. */
  CheckConnection(): boolean;
  /** The UIDs of the messages that came since the mailbox was selected. */
  CheckForNewEmail(): MessageSet | null;
  /** `CheckForNewEmail` as a task. `LoadTaskResult(task)` of a new `MessageSet` takes the result. */
  CheckForNewEmailAsync(): Task;
  /** Empties `SessionLog`. */
  ClearSessionLog(): void;
  /** Leaves the selected mailbox. What was marked as deleted is removed. */
  CloseMailbox(mailbox: string): boolean;
  /** `CloseMailbox` as a task. `GetResultBool()` of the task gives the result. */
  CloseMailboxAsync(mailbox: string): Task;
  /** Connects to a server. Log in next. */
  Connect(host: string): boolean;
  /** `Connect` as a task. `GetResultBool()` of the task gives the result. */
  ConnectAsync(host: string): Task;
  /** Copies a message to another mailbox. */
  Copy(msgId: number, bUid: boolean, mailbox: string): boolean;
  /** `Copy` as a task. `GetResultBool()` of the task gives the result. */
  CopyAsync(msgId: number, bUid: boolean, mailbox: string): Task;
  /** Copies messages to another mailbox. */
  CopyMultiple(messages: MessageSet, mailbox: string): boolean;
  /** `CopyMultiple` as a task. `GetResultBool()` of the task gives the result. */
  CopyMultipleAsync(messages: MessageSet, mailbox: string): Task;
  /** Copies so many messages from a number on to another mailbox. */
  CopySequence(startSeqNum: number, count: number, mailbox: string): boolean;
  /** `CopySequence` as a task. `GetResultBool()` of the task gives the result. */
  CopySequenceAsync(startSeqNum: number, count: number, mailbox: string): Task;
  /** Makes a mailbox. */
  CreateMailbox(mailbox: string): boolean;
  /** `CreateMailbox` as a task. `GetResultBool()` of the task gives the result. */
  CreateMailboxAsync(mailbox: string): Task;
  /** Deletes a mailbox with its messages. */
  DeleteMailbox(mailbox: string): boolean;
  /** `DeleteMailbox` as a task. `GetResultBool()` of the task gives the result. */
  DeleteMailboxAsync(mailbox: string): Task;
  /** Closes the connection. */
  Disconnect(): boolean;
  /** `Disconnect` as a task. `GetResultBool()` of the task gives the result. */
  DisconnectAsync(): Task;
  /** Selects a mailbox for reading only. */
  ExamineMailbox(mailbox: string): boolean;
  /** `ExamineMailbox` as a task. `GetResultBool()` of the task gives the result. */
  ExamineMailboxAsync(mailbox: string): Task;
  /** Removes the messages that are marked as deleted. */
  Expunge(): boolean;
  /** `Expunge` as a task. `GetResultBool()` of the task gives the result. */
  ExpungeAsync(): Task;
  /** Removes the messages that are marked as deleted, and leaves the mailbox. */
  ExpungeAndClose(): boolean;
  /** `ExpungeAndClose` as a task. `GetResultBool()` of the task gives the result. */
  ExpungeAndCloseAsync(): Task;
  /** Saves an attachment of a fetched e-mail to a file. */
  FetchAttachment(email: Email, index: number, saveToPath: string): boolean;
  /** `FetchAttachment` as a task. `GetResultBool()` of the task gives the result. */
  FetchAttachmentAsync(email: Email, index: number, saveToPath: string): Task;
  /** Fetches an attachment into a `BinData`. */
  FetchAttachmentBd(email: Email, index: number, out: BinData): boolean;
  /** `FetchAttachmentBd` as a task. `GetResultBool()` of the task gives the result. */
  FetchAttachmentBdAsync(email: Email, index: number, out: BinData): Task;
  /** Fetches an attachment. */
  FetchAttachmentBytes(email: Email, index: number): Buffer;
  /** `FetchAttachmentBytes` as a task. `GetResultBytes()` of the task gives the result. */
  FetchAttachmentBytesAsync(email: Email, index: number): Task;
  /** Fetches the text of an attachment into a `StringBuilder`. */
  FetchAttachmentSb(email: Email, index: number, charset: string, out: StringBuilder): boolean;
  /** `FetchAttachmentSb` as a task. `GetResultBool()` of the task gives the result. */
  FetchAttachmentSbAsync(email: Email, index: number, charset: string, out: StringBuilder): Task;
  /** Fetches the text of an attachment. */
  FetchAttachmentString(email: Email, index: number, charset: string): string | null;
  /** `FetchAttachmentString` as a task. `GetResultString()` of the task gives the result. */
  FetchAttachmentStringAsync(email: Email, index: number, charset: string): Task;
  /** Fetches messages. Those that are gone are left out: ask `GetImapUid` which one is which. */
  FetchBundle(messages: MessageSet): EmailBundle | null;
  /** `FetchBundle` as a task. `LoadTaskResult(task)` of a new `EmailBundle` takes the result. */
  FetchBundleAsync(messages: MessageSet): Task;
  /** Fetches messages as MIME texts. */
  FetchBundleAsMime(messages: MessageSet): StringArray | null;
  /** `FetchBundleAsMime` as a task. `LoadTaskResult(task)` of a new `StringArray` takes the result. */
  FetchBundleAsMimeAsync(messages: MessageSet): Task;
  /** Fetches so many messages from a number on, and tells which failed and which came. */
  FetchChunk(startSeqNum: number, count: number, failed: MessageSet, fetched: MessageSet): EmailBundle | null;
  /** `FetchChunk` as a task. `LoadTaskResult(task)` of a new `EmailBundle` takes the result. */
  FetchChunkAsync(startSeqNum: number, count: number, failed: MessageSet, fetched: MessageSet): Task;
  /** The flags of a message, such as `\Seen \Answered`. */
  FetchFlags(msgId: number, bUid: boolean): string | null;
  /** `FetchFlags` as a task. `GetResultString()` of the task gives the result. */
  FetchFlagsAsync(msgId: number, bUid: boolean): Task;
  /** Fetches the headers of messages. */
  FetchHeaders(messages: MessageSet): EmailBundle | null;
  /** `FetchHeaders` as a task. `LoadTaskResult(task)` of a new `EmailBundle` takes the result. */
  FetchHeadersAsync(messages: MessageSet): Task;
  /** Fetches so many messages from a number on. */
  FetchSequence(startSeqNum: number, count: number): EmailBundle | null;
  /** `FetchSequence` as a task. `LoadTaskResult(task)` of a new `EmailBundle` takes the result. */
  FetchSequenceAsync(startSeqNum: number, count: number): Task;
  /** Fetches so many messages from a number on, as MIME texts. */
  FetchSequenceAsMime(startSeqNum: number, count: number): StringArray | null;
  /** `FetchSequenceAsMime` as a task. `LoadTaskResult(task)` of a new `StringArray` takes the result. */
  FetchSequenceAsMimeAsync(startSeqNum: number, count: number): Task;
  /** Fetches the headers of so many messages from a number on. */
  FetchSequenceHeaders(startSeqNum: number, count: number): EmailBundle | null;
  /** `FetchSequenceHeaders` as a task. `LoadTaskResult(task)` of a new `EmailBundle` takes the result. */
  FetchSequenceHeadersAsync(startSeqNum: number, count: number): Task;
  /** Fetches a message. */
  FetchSingle(msgId: number, bUid: boolean): Email | null;
  /** `FetchSingle` as a task. `LoadTaskResult(task)` of a new `Email` takes the result. */
  FetchSingleAsync(msgId: number, bUid: boolean): Task;
  /** Fetches a message as MIME text. */
  FetchSingleAsMime(msgId: number, bUid: boolean): string | null;
  /** `FetchSingleAsMime` as a task. `GetResultString()` of the task gives the result. */
  FetchSingleAsMimeAsync(msgId: number, bUid: boolean): Task;
  /** Fetches a message into a `StringBuilder`, as MIME. */
  FetchSingleAsMimeSb(msgId: number, bUid: boolean, out: StringBuilder): boolean;
  /** `FetchSingleAsMimeSb` as a task. `GetResultBool()` of the task gives the result. */
  FetchSingleAsMimeSbAsync(msgId: number, bUid: boolean, out: StringBuilder): Task;
  /** Fetches a message into a `BinData`, as MIME. */
  FetchSingleBd(msgId: number, bUid: boolean, out: BinData): boolean;
  /** `FetchSingleBd` as a task. `GetResultBool()` of the task gives the result. */
  FetchSingleBdAsync(msgId: number, bUid: boolean, out: BinData): Task;
  /** Fetches the header of a message. */
  FetchSingleHeader(msgId: number, bUid: boolean): Email | null;
  /** `FetchSingleHeader` as a task. `LoadTaskResult(task)` of a new `Email` takes the result. */
  FetchSingleHeaderAsync(msgId: number, bUid: boolean): Task;
  /** Fetches the header of a message as text. */
  FetchSingleHeaderAsMime(msgId: number, bUid: boolean): string | null;
  /** `FetchSingleHeaderAsMime` as a task. `GetResultString()` of the task gives the result. */
  FetchSingleHeaderAsMimeAsync(msgId: number, bUid: boolean): Task;
  /** The UIDs of all messages in the selected mailbox. */
  GetAllUids(): MessageSet | null;
  /** `GetAllUids` as a task. `LoadTaskResult(task)` of a new `MessageSet` takes the result. */
  GetAllUidsAsync(): Task;
  /** The file name of an attachment, also of one that was not fetched. */
  GetMailAttachFilename(email: Email, index: number): string | null;
  /** The size of an attachment, also of one that was not fetched. */
  GetMailAttachSize(email: Email, index: number): number;
  /** The number of messages and the like of a mailbox, as XML, without selecting it. */
  GetMailboxStatus(mailbox: string): string | null;
  /** `GetMailboxStatus` as a task. `GetResultString()` of the task gives the result. */
  GetMailboxStatusAsync(mailbox: string): Task;
  /** 1 when a fetched e-mail had the flag, such as `Seen`, else 0. */
  GetMailFlag(email: Email, flag: string): number;
  /** The number of attachments, also of those that were not fetched. */
  GetMailNumAttach(email: Email): number;
  /** The size of the whole e-mail in bytes. */
  GetMailSize(email: Email): number;
  /** The limits of a quota root and what is used, as JSON. */
  GetQuota(quotaRoot: string): string | null;
  /** `GetQuota` as a task. `GetResultString()` of the task gives the result. */
  GetQuotaAsync(quotaRoot: string): Task;
  /** The quota roots of a mailbox with their limits, as JSON. */
  GetQuotaRoot(mailbox: string): string | null;
  /** `GetQuotaRoot` as a task. `GetResultString()` of the task gives the result. */
  GetQuotaRootAsync(mailbox: string): Task;
  /** The certificate of the server. */
  GetSslServerCert(): Cert | null;
  /** Whether a word such as `IDLE` stands in the answer of `Capability`. */
  HasCapability(name: string, capabilityResponse: string): boolean;
  /** What the server has told since the last call, as XML. It waits so many milliseconds for something. */
  IdleCheck(timeoutMs: number): string | null;
  /** `IdleCheck` as a task. `GetResultString()` of the task gives the result. */
  IdleCheckAsync(timeoutMs: number): Task;
  /** Ends what `IdleStart` has begun. */
  IdleDone(): boolean;
  /** `IdleDone` as a task. `GetResultBool()` of the task gives the result. */
  IdleDoneAsync(): Task;
  /** Asks the server to tell what happens in the mailbox: see `IdleCheck`. */
  IdleStart(): boolean;
  /** `IdleStart` as a task. `GetResultBool()` of the task gives the result. */
  IdleStartAsync(): Task;
  /** Whether there is a connection. */
  IsConnected(): boolean;
  /** Whether the session is logged in. */
  IsLoggedIn(): boolean;
  /** The mailboxes that fit a pattern, such as `*`, below a reference, which is mostly empty. */
  ListMailboxes(reference: string, pattern: string): Mailboxes | null;
  /** `ListMailboxes` as a task. `LoadTaskResult(task)` of a new `Mailboxes` takes the result. */
  ListMailboxesAsync(reference: string, pattern: string): Task;
  /** The same as `ListMailboxes`, with only those that the user has subscribed to. */
  ListSubscribed(reference: string, pattern: string): Mailboxes | null;
  /** `ListSubscribed` as a task. `LoadTaskResult(task)` of a new `Mailboxes` takes the result. */
  ListSubscribedAsync(reference: string, pattern: string): Task;
  /** Logs in. */
  Login(login: string, password: string): boolean;
  /** `Login` as a task. `GetResultBool()` of the task gives the result. */
  LoginAsync(login: string, password: string): Task;
  /** Logs in with `SecureString` objects. */
  LoginSecure(login: SecureString, password: SecureString): boolean;
  /** `LoginSecure` as a task. `GetResultBool()` of the task gives the result. */
  LoginSecureAsync(login: SecureString, password: SecureString): Task;
  /** Ends the session. */
  Logout(): boolean;
  /** `Logout` as a task. `GetResultBool()` of the task gives the result. */
  LogoutAsync(): Task;
  /** Moves messages to another mailbox. */
  MoveMessages(messages: MessageSet, mailbox: string): boolean;
  /** `MoveMessages` as a task. `GetResultBool()` of the task gives the result. */
  MoveMessagesAsync(messages: MessageSet, mailbox: string): Task;
  /** Tells the server that the session goes on. */
  Noop(): boolean;
  /** `Noop` as a task. `GetResultBool()` of the task gives the result. */
  NoopAsync(): Task;
  /** Fetches the flags of an e-mail again. */
  RefetchMailFlags(email: Email): boolean;
  /** `RefetchMailFlags` as a task. `GetResultBool()` of the task gives the result. */
  RefetchMailFlagsAsync(email: Email): Task;
  /** Renames a mailbox. */
  RenameMailbox(from: string, to: string): boolean;
  /** `RenameMailbox` as a task. `GetResultBool()` of the task gives the result. */
  RenameMailboxAsync(from: string, to: string): Task;
  /** The messages that fit criteria such as `FROM ann SINCE 1-Jan-2026`, or `ALL`. */
  Search(criteria: string, bUid: boolean): MessageSet | null;
  /** `Search` as a task. `LoadTaskResult(task)` of a new `MessageSet` takes the result. */
  SearchAsync(criteria: string, bUid: boolean): Task;
  /** Selects a mailbox such as `Inbox`. Fetched messages then count as read, unless `PeekMode` is on. */
  SelectMailbox(mailbox: string): boolean;
  /** `SelectMailbox` as a task. `GetResultBool()` of the task gives the result. */
  SelectMailboxAsync(mailbox: string): Task;
  /** Sends a command and gives the answer, also when the server refuses. */
  SendRawCommand(command: string): string | null;
  /** `SendRawCommand` as a task. `GetResultString()` of the task gives the result. */
  SendRawCommandAsync(command: string): Task;
  /** The same as `SendRawCommand`, with the answer as bytes. */
  SendRawCommandB(command: string): Buffer;
  /** `SendRawCommandB` as a task. `GetResultBytes()` of the task gives the result. */
  SendRawCommandBAsync(command: string): Task;
  /** The same as `SendRawCommandB`, with the command as bytes, too. */
  SendRawCommandC(command: ArrayBufferView): Buffer;
  /** `SendRawCommandC` as a task. `GetResultBytes()` of the task gives the result. */
  SendRawCommandCAsync(command: ArrayBufferView): Task;
  /** The certificate with its key for decrypting. */
  SetDecryptCert(cert: Cert): boolean;
  /** A certificate and its key for decrypting. */
  SetDecryptCert2(cert: Cert, key: PrivateKey): boolean;
  /** Sets a flag of a message, such as `Seen` or `Deleted`; with the value 0, removes it. */
  SetFlag(msgId: number, bUid: boolean, flag: string, value: number): boolean;
  /** `SetFlag` as a task. `GetResultBool()` of the task gives the result. */
  SetFlagAsync(msgId: number, bUid: boolean, flag: string, value: number): Task;
  /** Sets a flag of several messages; with the value 0, removes it. */
  SetFlags(messages: MessageSet, flag: string, value: number): boolean;
  /** `SetFlags` as a task. `GetResultBool()` of the task gives the result. */
  SetFlagsAsync(messages: MessageSet, flag: string, value: number): Task;
  /** Sets a flag of a fetched e-mail; with the value 0, removes it. */
  SetMailFlag(email: Email, flag: string, value: number): boolean;
  /** `SetMailFlag` as a task. `GetResultBool()` of the task gives the result. */
  SetMailFlagAsync(email: Email, flag: string, value: number): Task;
  /** Sets the limit of a quota root for a resource such as `STORAGE`. */
  SetQuota(quotaRoot: string, resource: string, limit: number): boolean;
  /** `SetQuota` as a task. `GetResultBool()` of the task gives the result. */
  SetQuotaAsync(quotaRoot: string, resource: string, limit: number): Task;
  /** The certificate, with its private key, that a server gets to see when it asks for one. A failure leaves none. */
  SetSslClientCert(cert: Cert): boolean;
  /** The client certificate with its private key from PEM, as a text or a path. */
  SetSslClientCertPem(pemOrPath: string, password: string): boolean;
  /** The client certificate with its private key from a PFX file. */
  SetSslClientCertPfx(path: string, password: string): boolean;
  /** The same as `Search`, sorted by criteria such as `DATE` or `REVERSE SIZE`. */
  Sort(sortCriteria: string, charset: string, searchCriteria: string, bUid: boolean): MessageSet | null;
  /** `Sort` as a task. `LoadTaskResult(task)` of a new `MessageSet` takes the result. */
  SortAsync(sortCriteria: string, charset: string, searchCriteria: string, bUid: boolean): Task;
  /** Logs in to the SSH server of the tunnel with a key. */
  SshAuthenticatePk(login: string, key: SshKey): boolean;
  /** `SshAuthenticatePk` as a task. `GetResultBool()` of the task gives the result. */
  SshAuthenticatePkAsync(login: string, key: SshKey): Task;
  /** Logs in to the SSH server of the tunnel with a password. */
  SshAuthenticatePw(login: string, password: string): boolean;
  /** `SshAuthenticatePw` as a task. `GetResultBool()` of the task gives the result. */
  SshAuthenticatePwAsync(login: string, password: string): Task;
  /** Closes the connection to the SSH server. */
  SshCloseTunnel(): boolean;
  /** `SshCloseTunnel` as a task. `GetResultBool()` of the task gives the result. */
  SshCloseTunnelAsync(): Task;
  /** Connects to an SSH server, through which later connections go. Log in next. */
  SshOpenTunnel(host: string, port: number): boolean;
  /** `SshOpenTunnel` as a task. `GetResultBool()` of the task gives the result. */
  SshOpenTunnelAsync(host: string, port: number): Task;
  /** Sets several flags of a message, with spaces between; with the value 0, removes them. */
  StoreFlags(msgId: number, bUid: boolean, flags: string, value: number): boolean;
  /** `StoreFlags` as a task. `GetResultBool()` of the task gives the result. */
  StoreFlagsAsync(msgId: number, bUid: boolean, flags: string, value: number): Task;
  /** Subscribes to a mailbox. */
  Subscribe(mailbox: string): boolean;
  /** `Subscribe` as a task. `GetResultBool()` of the task gives the result. */
  SubscribeAsync(mailbox: string): Task;
  /** The conversations among the messages that fit the criteria, by `REFERENCES` or `ORDEREDSUBJECT`. */
  ThreadCmd(algorithm: string, charset: string, searchCriteria: string, bUid: boolean): JsonObject | null;
  /** `ThreadCmd` as a task. */
  ThreadCmdAsync(algorithm: string, charset: string, searchCriteria: string, bUid: boolean): Task;
  /** Ends the subscription to a mailbox. */
  Unsubscribe(mailbox: string): boolean;
  /** `Unsubscribe` as a task. `GetResultBool()` of the task gives the result. */
  UnsubscribeAsync(mailbox: string): Task;
  /** Uses the certificates and keys of a vault. */
  UseCertVault(vault: XmlCertVault): boolean;
  /** Connects through an `Ssh` object that is connected and logged in. */
  UseSsh(ssh: Ssh): boolean;
  /** Connects through the SSH tunnel of a `Socket`. */
  UseSshTunnel(socket: Socket): boolean;
}

export class JavaKeyStore extends LoggingObject {
  readonly NumPrivateKeys: number;
  readonly NumSecretKeys: number;
  readonly NumTrustedCerts: number;
  RequireCompleteChain: boolean;
  VerifyKeyedDigest: boolean;
  AddPfx(pfx: Pfx, alias: string, password: string): boolean;
  AddPrivateKey(cert: Cert, alias: string, password: string): boolean;
  AddSecretKey(keyText: string, encoding: string, algorithm: string, alias: string, password: string): boolean;
  AddTrustedCert(cert: Cert, alias: string): boolean;
  ChangePassword(index: number, oldPassword: string, newPassword: string): boolean;
  FindCertChain(alias: string, caseSensitive: boolean): CertChain | null;
  FindPrivateKey(password: string, alias: string, caseSensitive: boolean): PrivateKey | null;
  FindTrustedCert(alias: string, caseSensitive: boolean): Cert | null;
  GetCertChain(index: number): CertChain | null;
  GetPrivateKey(password: string, index: number): PrivateKey | null;
  GetPrivateKeyAlias(index: number): string | null;
  GetSecretKey(password: string, index: number, encoding: string): string | null;
  GetSecretKeyAlias(index: number): string | null;
  GetTrustedCert(index: number): Cert | null;
  GetTrustedCertAlias(index: number): string | null;
  LoadBd(password: string, bytes: BinData): boolean;
  LoadBinary(password: string, bytes: ArrayBufferView): boolean;
  LoadEncoded(password: string, text: string, encoding: string): boolean;
  LoadFile(password: string, path: string): boolean;
  LoadJwkSet(password: string, jwkSet: JsonObject): boolean;
  RemoveEntry(entryType: number, index: number): boolean;
  SetAlias(entryType: number, index: number, alias: string): boolean;
  ToBinary(password: string): Buffer;
  ToEncodedString(password: string, encoding: string): string | null;
  ToFile(password: string, path: string): boolean;
  ToJwkSet(password: string, out: StringBuilder): boolean;
  ToPem(password: string): Pem | null;
  ToPfx(password: string): Pfx | null;
  UseCertVault(vault: XmlCertVault): boolean;
}

export class JsonArray extends LoggingObject {
  EmitCompact: boolean;
  EmitCrlf: boolean;
  readonly Size: number;
  AddArrayAt(index: number): boolean;
  AddBoolAt(index: number, value: boolean): boolean;
  AddIntAt(index: number, value: number): boolean;
  AddNullAt(index: number): boolean;
  AddNumberAt(index: number, number: string): boolean;
  AddObjectAt(index: number): boolean;
  AddStringAt(index: number, value: string): boolean;
  ArrayAt(index: number): JsonArray | null;
  BoolAt(index: number): boolean;
  Clear(): void;
  DateAt(index: number, out: QxDateTime): boolean;
  DeleteAt(index: number): boolean;
  DtAt(index: number, local: boolean, out: DtObj): boolean;
  Emit(): string | null;
  EmitSb(out: StringBuilder): boolean;
  FindObject(name: string, pattern: string, caseSensitive: boolean): number;
  FindString(pattern: string, caseSensitive: boolean): number;
  IntAt(index: number): number;
  IsNullAt(index: number): boolean;
  Load(json: string): boolean;
  LoadSb(json: StringBuilder): boolean;
  ObjectAt(index: number): JsonObject | null;
  SetBoolAt(index: number, value: boolean): boolean;
  SetIntAt(index: number, value: number): boolean;
  SetNullAt(index: number): boolean;
  SetNumberAt(index: number, number: string): boolean;
  SetStringAt(index: number, value: string): boolean;
  StringAt(index: number): string | null;
  Swap(index1: number, index2: number): boolean;
  TypeAt(index: number): number;
}

export class JsonObject extends LoggingObject {
  DelimiterChar: string;
  EmitCompact: boolean;
  EmitCrLf: boolean;
  I: number;
  J: number;
  K: number;
  PathPrefix: string;
  readonly Size: number;
  AddArrayAt(index: number, name: string): boolean;
  AddBoolAt(index: number, name: string, value: boolean): boolean;
  AddIntAt(index: number, name: string, value: number): boolean;
  AddNullAt(index: number, name: string): boolean;
  AddNumberAt(index: number, name: string, number: string): boolean;
  AddObjectAt(index: number, name: string): boolean;
  AddStringAt(index: number, name: string, value: string): boolean;
  AppendArray(name: string): JsonArray | null;
  AppendBool(name: string, value: boolean): boolean;
  AppendInt(name: string, value: number): boolean;
  AppendObject(name: string): JsonObject | null;
  AppendString(name: string, value: string): boolean;
  AppendStringArray(name: string, values: StringTable): boolean;
  ArrayAt(index: number): JsonArray | null;
  ArrayOf(path: string): JsonArray | null;
  BoolAt(index: number): boolean;
  BoolOf(path: string): boolean;
  BytesOf(path: string, encoding: string, out: BinData): boolean;
  Clear(): void;
  Clone(): JsonObject | null;
  DateOf(path: string, out: QxDateTime): boolean;
  Delete(name: string): boolean;
  DeleteAt(index: number): boolean;
  DtOf(path: string, local: boolean, out: DtObj): boolean;
  Emit(): string | null;
  EmitBd(out: BinData): boolean;
  EmitSb(out: StringBuilder): boolean;
  EmitWithSubs(subs: Hashtable, omitEmpty: boolean): string | null;
  FindObjectWithMember(name: string): JsonObject | null;
  FindRecord(arrayPath: string, relPath: string, pattern: string, caseSensitive: boolean): JsonObject | null;
  FindRecordString(arrayPath: string, relPath: string, pattern: string, caseSensitive: boolean, resultPath: string): string | null;
  FirebaseApplyEvent(name: string, data: string): boolean;
  FirebasePatch(path: string, data: string): boolean;
  FirebasePut(path: string, value: string): boolean;
  GetDocRoot(): JsonObject | null;
  HasMember(path: string): boolean;
  IndexOf(name: string): number;
  IntAt(index: number): number;
  IntOf(path: string): number;
  IsNullAt(index: number): boolean;
  IsNullOf(path: string): boolean;
  JsonTypeOf(path: string): number;
  Load(json: string): boolean;
  LoadBd(json: BinData): boolean;
  LoadFile(path: string): boolean;
  LoadPredefined(name: string): boolean;
  LoadSb(json: StringBuilder): boolean;
  NameAt(index: number): string | null;
  ObjectAt(index: number): JsonObject | null;
  ObjectOf(path: string): JsonObject | null;
  Predefine(name: string): boolean;
  Rename(oldName: string, newName: string): boolean;
  RenameAt(index: number, name: string): boolean;
  SetBoolAt(index: number, value: boolean): boolean;
  SetBoolOf(path: string, value: boolean): boolean;
  SetIntAt(index: number, value: number): boolean;
  SetIntOf(path: string, value: number): boolean;
  SetNullAt(index: number): boolean;
  SetNullOf(path: string): boolean;
  SetNumberAt(index: number, number: string): boolean;
  SetNumberOf(path: string, number: string): boolean;
  SetStringAt(index: number, value: string): boolean;
  SetStringOf(path: string, value: string): boolean;
  SizeOfArray(path: string): number;
  StringAt(index: number): string | null;
  StringOf(path: string): string | null;
  StringOfSb(path: string, out: StringBuilder): boolean;
  Swap(index1: number, index2: number): boolean;
  TypeAt(index: number): number;
  UpdateBd(path: string, encoding: string, value: BinData): boolean;
  UpdateBool(path: string, value: boolean): boolean;
  UpdateInt(path: string, value: number): boolean;
  UpdateNewArray(path: string): boolean;
  UpdateNewObject(path: string): boolean;
  UpdateNull(path: string): boolean;
  UpdateNumber(path: string, number: string): boolean;
  UpdateSb(path: string, value: StringBuilder): boolean;
  UpdateString(path: string, value: string): boolean;
  WriteFile(path: string): boolean;
}

export class Jwe extends LoggingObject {
  readonly NumRecipients: number;
  PreferCompact: boolean;
  PreferFlattened: boolean;
  Decrypt(index: number, charset: string): string | null;
  DecryptBd(index: number, out: BinData): boolean;
  DecryptSb(index: number, charset: string, out: StringBuilder): boolean;
  Encrypt(content: string, charset: string): string | null;
  EncryptBd(content: BinData, out: StringBuilder): boolean;
  EncryptSb(content: StringBuilder, charset: string, out: StringBuilder): boolean;
  FindRecipient(name: string, value: string, caseSensitive: boolean): number;
  LoadJwe(text: string): boolean;
  LoadJweSb(text: StringBuilder): boolean;
  SetAad(text: string, charset: string): boolean;
  SetAadBd(bytes: BinData): boolean;
  SetPassword(index: number, password: string): boolean;
  SetPrivateKey(index: number, key: PrivateKey): boolean;
  SetProtectedHeader(header: JsonObject): boolean;
  SetPublicKey(index: number, key: PublicKey): boolean;
  SetRecipientHeader(index: number, header: JsonObject): boolean;
  SetUnprotectedHeader(header: JsonObject): boolean;
  SetWrappingKey(index: number, key: string, encoding: string): boolean;
}

export class Jws extends LoggingObject {
  readonly NumSignatures: number;
  PreferCompact: boolean;
  PreferFlattened: boolean;
  CreateJws(): string | null;
  CreateJwsSb(out: StringBuilder): boolean;
  GetPayload(charset: string): string | null;
  GetPayloadBd(out: BinData): boolean;
  GetPayloadSb(charset: string, out: StringBuilder): boolean;
  GetProtectedHeader(index: number): JsonObject | null;
  GetUnprotectedHeader(index: number): JsonObject | null;
  LoadJws(text: string): boolean;
  LoadJwsSb(text: StringBuilder): boolean;
  SetMacKey(index: number, key: string, encoding: string): boolean;
  SetMacKeyBd(index: number, key: BinData): boolean;
  SetPayload(text: string, charset: string, includeBom: boolean): boolean;
  SetPayloadBd(bytes: BinData): boolean;
  SetPayloadSb(text: StringBuilder, charset: string, includeBom: boolean): boolean;
  SetPrivateKey(index: number, key: PrivateKey): boolean;
  SetProtectedHeader(index: number, header: JsonObject): boolean;
  SetPublicKey(index: number, key: PublicKey): boolean;
  SetUnprotectedHeader(index: number, header: JsonObject): boolean;
  Validate(index: number): number;
}

export class Jwt extends LoggingObject {
  AutoCompact: boolean;
  CreateJwt(header: string, claims: string, password: string): string | null;
  CreateJwtPk(header: string, claims: string, key: PrivateKey): string | null;
  GenNumericDate(offsetSeconds: number): number;
  GetHeader(token: string): string | null;
  GetPayload(token: string): string | null;
  IsTimeValid(token: string, leewaySeconds: number): boolean;
  VerifyJwt(token: string, password: string): boolean;
  VerifyJwtPk(token: string, key: PublicKey): boolean;
}

export class Log extends LoggingObject {
  Clear(initialTag: string): void;
  EnterContext(tag: string): void;
  LeaveContext(): void;
  LogData(tag: string, message: string): void;
  LogDataBase64(tag: string, data: ArrayBufferView): void;
  LogDataHex(tag: string, data: ArrayBufferView): void;
  LogDataMax(tag: string, message: string, maxNumChars: number): void;
  LogDateTime(tag: string, gmt: boolean): void;
  LogError(message: string): void;
  LogInfo(message: string): void;
  LogInt(tag: string, value: number): void;
  LogInt64(tag: string, value: number): void;
  LogTimestamp(tag: string): void;
}

/** Sends e-mails over SMTP and fetches them over POP3. */
export class MailMan extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /**
   * Sends to all recipients or to nobody. Else one refused recipient does not make a send fail: `GetBadEmailAddrs`
   * names him.
   */
  AllOrNone: boolean;
  /** Mends ports and TLS settings that contradict each other, as at first. The changes stay. */
  AutoFix: boolean;
  /** Gives each e-mail a new Message-ID, as at first. */
  AutoGenMessageId: boolean;
  /** Resets an open SMTP session before the next e-mail. */
  AutoSmtpRset: boolean;
  /** Decrypts what is fetched and looks at its signatures, as at first. */
  AutoUnwrapSecurity: boolean;
  /** The address of this machine to connect from, if it has several; empty: any. */
  ClientIpAddress: string;
  /**
   * Why the last connect failed: 0 it did not, 1 no host name, 2 unknown host, 3 no answer from DNS, 4 aborted, 6
   * time-out, 7 refused, 50 the proxy wants a login, from 100 on TLS (106: invalid certificate).
   */
  readonly ConnectFailReason: number;
  /** Seconds to wait for a connection, 30 at first. */
  ConnectTimeout: number;
  /** An id that reports about delivery will repeat. */
  DsnEnvid: string;
  /** When the server shall report: `SUCCESS,FAILURE,DELAY` or `NEVER`. */
  DsnNotify: string;
  /** What a report shall contain of the e-mail: `FULL` or `HDRS`. */
  DsnRet: string;
  /** Signatures contain the issuers of the certificate, too, as at first. */
  EmbedCertChain: boolean;
  /**
   * An expression that fetched e-mails must fit, such as `subject like "*order*" and not (from contains "robot")`;
   * empty: all do.
   */
  Filter: string;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** The name by which the SMTP server is greeted; empty: that of this machine. */
  HeloHostname: string;
  /** How to log in to the HTTP proxy: `basic`, `digest`, `ntlm` or `negotiate`. */
  HttpProxyAuthMethod: string;
  /** The Windows domain of the proxy login, for NTLM. */
  HttpProxyDomain: string;
  /** The HTTP proxy to connect through; empty: none. */
  HttpProxyHostname: string;
  /** The password for the HTTP proxy. */
  HttpProxyPassword: string;
  /** The port of the HTTP proxy, 80 at first. */
  HttpProxyPort: number;
  /** The login for the HTTP proxy. */
  HttpProxyUsername: string;
  /** Each call that deletes also ends the POP3 session, so that the deletion takes effect, as at first. */
  ImmediateDelete: boolean;
  /** Signatures contain the root certificate, too, as at first. */
  IncludeRootCert: boolean;
  /** Whether a POP3 session is open. */
  readonly IsPop3Connected: boolean;
  /** Whether an SMTP session is open. */
  readonly IsSmtpConnected: boolean;
  /** The last status of the SMTP server, such as 250. */
  readonly LastSmtpStatus: number;
  /** A file to which all that the POP3 server says is appended. */
  LogMailReceivedFilename: string;
  /** A file to which all that is sent is appended. */
  LogMailSentFilename: string;
  /** The POP3 server. */
  MailHost: string;
  /** The port of the POP3 server: 110, or 995 with `PopSsl`. */
  MailPort: number;
  /** The most e-mails that a bundle gets; 0: no limit. */
  MaxCount: number;
  /** A token for the login to the SMTP server, in place of a password. */
  OAuth2AccessToken: string;
  /** Signed e-mails can be read only by programs that know signatures, but arrive unchanged. */
  OpaqueSigning: boolean;
  /** The file name of encrypted e-mails. */
  P7mEncryptAttachFilename: string;
  /** The file name of e-mails with `OpaqueSigning`. */
  P7mSigAttachFilename: string;
  /** The file name of signatures. */
  P7sSigAttachFilename: string;
  /** What `PercentDone` counts to: 100, or up to 100000 for finer steps. */
  PercentDoneScale: number;
  /** A number that changes with each POP3 session. Message numbers count only within one. */
  readonly Pop3SessionId: number;
  /** What was said on POP3. */
  readonly Pop3SessionLog: string;
  /** Logs in to the POP3 server by NTLM. */
  Pop3SPA: boolean;
  /** Whether the POP3 server has proved its name. */
  readonly Pop3SslServerCertVerified: boolean;
  /** Begins TLS after the connect, on port 110. Without TLS the call fails. */
  Pop3Stls: boolean;
  /** The password for the POP3 server. */
  PopPassword: string;
  /** The same as `PopPassword`, in base64. */
  PopPasswordBase64: string;
  /** Uses TLS from the start, on port 995. */
  PopSsl: boolean;
  /** The login for the POP3 server. */
  PopUsername: string;
  /** Takes an IPv6 address where a name has both kinds. */
  PreferIpv6: boolean;
  /** Seconds without a byte from the server after which a call gives up, 30 at first. */
  ReadTimeout: number;
  /** Connects only to servers that prove their name with a valid certificate. It is off at first. */
  RequireSslCertVerify: boolean;
  /** E-mails that are loaded get the date of now. */
  ResetDateOnLoad: boolean;
  /** How many bytes are sent at once. */
  SendBufferSize: number;
  /** Each address of a list gets an e-mail of its own, as at first. */
  SendIndividual: boolean;
  /** Larger e-mails, in bytes, are not fetched; 0: no limit. */
  SizeLimit: number;
  /** `LOGIN`, `PLAIN`, `CRAM-MD5`, `NTLM` or `XOAUTH2`; empty: the best that the server offers. */
  SmtpAuthMethod: string;
  /** Why the last send failed, in one word; `Success`: it did not. */
  readonly SmtpFailReason: string;
  /** The SMTP server. */
  SmtpHost: string;
  /** The Windows domain of the login, for NTLM. */
  SmtpLoginDomain: string;
  /** The password for the SMTP server. */
  SmtpPassword: string;
  /** Sends several commands at once where the server allows it, as at first. */
  SmtpPipelining: boolean;
  /** The port of the SMTP server: 25, 587, or 465 with `SmtpSsl`. */
  SmtpPort: number;
  /** What was said on SMTP. */
  readonly SmtpSessionLog: string;
  /** Uses TLS from the start, on port 465. */
  SmtpSsl: boolean;
  /** Whether the SMTP server has proved its name. */
  readonly SmtpSslServerCertVerified: boolean;
  /** The login for the SMTP server. */
  SmtpUsername: string;
  /** The SOCKS proxy to connect through. It is used when `SocksVersion` is set. */
  SocksHostname: string;
  /** The password for the SOCKS proxy, which only version 5 takes. */
  SocksPassword: string;
  /** The port of the SOCKS proxy, 1080 at first. */
  SocksPort: number;
  /** The login for the SOCKS proxy; empty: none. */
  SocksUsername: string;
  /** 4 or 5; 0: no SOCKS proxy. */
  SocksVersion: number;
  /** The size of the system's receive buffer in bytes. Better leave it to the system, unless you have measured. */
  SoRcvBuf: number;
  /** The size of the system's send buffer in bytes. Better leave it to the system, unless you have measured. */
  SoSndBuf: number;
  /**
   * Names of the cipher suites to offer, with commas between; `best-practices` leaves out the weak ones. Empty:
   * all.
   */
  SslAllowedCiphers: string;
  /** The versions of TLS to use, such as `TLS 1.2 or higher` or `TLS 1.1`; what is unknown means `default`. */
  SslProtocol: string;
  /** Begins TLS after the connect, on port 25 or 587. Without TLS the send fails. */
  StartTLS: boolean;
  /** Begins TLS if the server has it, and goes on in the clear if not. */
  StartTLSifPossible: boolean;
  /** The cipher suite that the connection uses. */
  readonly TlsCipherSuite: string;
  /**
   * The public keys that the server may have: hash, encoding and fingerprints, such as `sha256, base64, K87o...`.
   * Empty: any.
   */
  TlsPinSet: string;
  /** The version of TLS that the connection uses. */
  readonly TlsVersion: string;
  /** Logs in to the POP3 server without sending the password. */
  UseApop: boolean;
  /** Certificates and keys for decrypting, from the bytes of a PFX file. */
  AddPfxSourceData(pfx: ArrayBufferView, password: string): boolean;
  /** Certificates and keys for decrypting, from a PFX file. */
  AddPfxSourceFile(path: string, password: string): boolean;
  /** The number of e-mails on the POP3 server, or -1. New mail is seen by the next session. */
  CheckMail(): number;
  /** `CheckMail` as a task. `GetResultInt()` of the task gives the result. */
  CheckMailAsync(): Task;
  /** Empties the list of `GetBadEmailAddrs`. */
  ClearBadEmailAddresses(): void;
  /** Empties `Pop3SessionLog`. */
  ClearPop3SessionLog(): void;
  /** Empties `SmtpSessionLog`. */
  ClearSmtpSessionLog(): void;
  /** Says goodbye to the SMTP server. Call it at the end. */
  CloseSmtpConnection(): boolean;
  /** `CloseSmtpConnection` as a task. `GetResultBool()` of the task gives the result. */
  CloseSmtpConnectionAsync(): Task;
  /** Fetches all e-mails and leaves them on the server. */
  CopyMail(): EmailBundle | null;
  /** `CopyMail` as a task. `LoadTaskResult(task)` of a new `EmailBundle` takes the result. */
  CopyMailAsync(): Task;
  /** Deletes the e-mails of a bundle on the server. */
  DeleteBundle(bundle: EmailBundle): boolean;
  /** `DeleteBundle` as a task. `GetResultBool()` of the task gives the result. */
  DeleteBundleAsync(bundle: EmailBundle): Task;
  /** Deletes an e-mail by its number, which counts for one session only. */
  DeleteByMsgnum(number: number): boolean;
  /** `DeleteByMsgnum` as a task. `GetResultBool()` of the task gives the result. */
  DeleteByMsgnumAsync(number: number): Task;
  /** Deletes an e-mail by its id. */
  DeleteByUidl(uidl: string): boolean;
  /** `DeleteByUidl` as a task. `GetResultBool()` of the task gives the result. */
  DeleteByUidlAsync(uidl: string): Task;
  /** Deletes an e-mail on the server. */
  DeleteEmail(email: Email): boolean;
  /** `DeleteEmail` as a task. `GetResultBool()` of the task gives the result. */
  DeleteEmailAsync(email: Email): Task;
  /** Deletes e-mails by their ids, in one session. */
  DeleteMultiple(uidls: StringArray): boolean;
  /** `DeleteMultiple` as a task. `GetResultBool()` of the task gives the result. */
  DeleteMultipleAsync(uidls: StringArray): Task;
  /** Fetches an e-mail by its number, which counts for one session only. */
  FetchByMsgnum(number: number): Email | null;
  /** `FetchByMsgnum` as a task. `LoadTaskResult(task)` of a new `Email` takes the result. */
  FetchByMsgnumAsync(number: number): Task;
  /** Fetches an e-mail by its id. */
  FetchEmail(uidl: string): Email | null;
  /** `FetchEmail` as a task. `LoadTaskResult(task)` of a new `Email` takes the result. */
  FetchEmailAsync(uidl: string): Task;
  /** Fetches an e-mail by its id, as MIME bytes. */
  FetchMime(uidl: string): Buffer;
  /** `FetchMime` as a task. `GetResultBytes()` of the task gives the result. */
  FetchMimeAsync(uidl: string): Task;
  /** Fetches an e-mail by its id into a `BinData`, as MIME. */
  FetchMimeBd(uidl: string, out: BinData): boolean;
  /** `FetchMimeBd` as a task. `GetResultBool()` of the task gives the result. */
  FetchMimeBdAsync(uidl: string, out: BinData): Task;
  /** Fetches an e-mail by its number, as MIME bytes. */
  FetchMimeByMsgnum(number: number): Buffer;
  /** `FetchMimeByMsgnum` as a task. `GetResultBytes()` of the task gives the result. */
  FetchMimeByMsgnumAsync(number: number): Task;
  /** Fetches e-mails by their ids. */
  FetchMultiple(uidls: StringArray): EmailBundle | null;
  /** `FetchMultiple` as a task. `LoadTaskResult(task)` of a new `EmailBundle` takes the result. */
  FetchMultipleAsync(uidls: StringArray): Task;
  /** Fetches the headers of e-mails by their ids, with so many lines of the bodies. */
  FetchMultipleHeaders(uidls: StringArray, numBodyLines: number): EmailBundle | null;
  /** `FetchMultipleHeaders` as a task. `LoadTaskResult(task)` of a new `EmailBundle` takes the result. */
  FetchMultipleHeadersAsync(uidls: StringArray, numBodyLines: number): Task;
  /** Fetches e-mails by their ids, as MIME texts. */
  FetchMultipleMime(uidls: StringArray): StringArray | null;
  /** `FetchMultipleMime` as a task. `LoadTaskResult(task)` of a new `StringArray` takes the result. */
  FetchMultipleMimeAsync(uidls: StringArray): Task;
  /** Fetches a header by the number of the e-mail, with so many lines of the body. */
  FetchSingleHeader(numBodyLines: number, number: number): Email | null;
  /** `FetchSingleHeader` as a task. `LoadTaskResult(task)` of a new `Email` takes the result. */
  FetchSingleHeaderAsync(numBodyLines: number, number: number): Task;
  /** Fetches a header by the id of the e-mail, with so many lines of the body. */
  FetchSingleHeaderByUidl(numBodyLines: number, uidl: string): Email | null;
  /** `FetchSingleHeaderByUidl` as a task. `LoadTaskResult(task)` of a new `Email` takes the result. */
  FetchSingleHeaderByUidlAsync(numBodyLines: number, uidl: string): Task;
  /** Fetches all headers, with so many lines of the bodies. */
  GetAllHeaders(numBodyLines: number): EmailBundle | null;
  /** `GetAllHeaders` as a task. `LoadTaskResult(task)` of a new `EmailBundle` takes the result. */
  GetAllHeadersAsync(numBodyLines: number): Task;
  /** The recipients that the server refused at the last send. */
  GetBadEmailAddrs(): StringArray | null;
  /** Fetches the whole e-mail to a header. */
  GetFullEmail(header: Email): Email | null;
  /** `GetFullEmail` as a task. `LoadTaskResult(task)` of a new `Email` takes the result. */
  GetFullEmailAsync(header: Email): Task;
  /** Fetches the headers from one index to another, with so many lines of the bodies. */
  GetHeaders(numBodyLines: number, first: number, last: number): EmailBundle | null;
  /** `GetHeaders` as a task. `LoadTaskResult(task)` of a new `EmailBundle` takes the result. */
  GetHeadersAsync(numBodyLines: number, first: number, last: number): Task;
  /** The number of e-mails on the POP3 server, or -1. */
  GetMailboxCount(): number;
  /** `GetMailboxCount` as a task. `GetResultInt()` of the task gives the result. */
  GetMailboxCountAsync(): Task;
  /** Number, size and id of all e-mails, as XML. */
  GetMailboxInfoXml(): string | null;
  /** `GetMailboxInfoXml` as a task. `GetResultString()` of the task gives the result. */
  GetMailboxInfoXmlAsync(): Task;
  /** The size of all e-mails on the POP3 server, in bytes. */
  GetMailboxSize(): number;
  /** `GetMailboxSize` as a task. `GetResultInt()` of the task gives the result. */
  GetMailboxSizeAsync(): Task;
  /** The certificate of the POP3 server. */
  GetPop3SslServerCert(): Cert | null;
  /** The recipients that the server accepted at the last send. */
  GetSentToEmailAddrs(): StringArray | null;
  /** The size of an e-mail by its id, in bytes. */
  GetSizeByUidl(uidl: string): number;
  /** `GetSizeByUidl` as a task. `GetResultInt()` of the task gives the result. */
  GetSizeByUidlAsync(uidl: string): Task;
  /** The certificate of the SMTP server. */
  GetSmtpSslServerCert(): Cert | null;
  /** The ids of all e-mails on the POP3 server. */
  GetUidls(): StringArray | null;
  /** `GetUidls` as a task. `LoadTaskResult(task)` of a new `StringArray` takes the result. */
  GetUidlsAsync(): Task;
  /** Whether the SMTP server reports about delivery. */
  IsSmtpDsnCapable(): boolean;
  /** `IsSmtpDsnCapable` as a task. `GetResultBool()` of the task gives the result. */
  IsSmtpDsnCapableAsync(): Task;
  /** Details about the last call as JSON, where it has some. */
  LastJsonData(): JsonObject | null;
  /** Loads an e-mail from a file. */
  LoadEml(path: string): Email | null;
  /** Loads the e-mails of an mbox file. */
  LoadMbx(path: string): EmailBundle | null;
  /** Loads an e-mail from MIME text. */
  LoadMime(mime: string): Email | null;
  /** Loads an e-mail from an XML file. */
  LoadXmlEmail(path: string): Email | null;
  /** Loads an e-mail from XML text. */
  LoadXmlEmailString(xml: string): Email | null;
  /** Loads a bundle from an XML file. */
  LoadXmlFile(path: string): EmailBundle | null;
  /** Loads a bundle from XML text. */
  LoadXmlString(xml: string): EmailBundle | null;
  /** The mail server of an address or domain. */
  MxLookup(emailOrDomain: string): string | null;
  /** The mail servers of an address or domain, the preferred one first. */
  MxLookupAll(emailOrDomain: string): StringArray | null;
  /** Connects and logs in to the SMTP server. Sends do so by themselves. */
  OpenSmtpConnection(): boolean;
  /** `OpenSmtpConnection` as a task. `GetResultBool()` of the task gives the result. */
  OpenSmtpConnectionAsync(): Task;
  /** Logs in after `Pop3Connect`. */
  Pop3Authenticate(): boolean;
  /** `Pop3Authenticate` as a task. `GetResultBool()` of the task gives the result. */
  Pop3AuthenticateAsync(): Task;
  /** Connects and logs in to the POP3 server. Fetches do so by themselves. */
  Pop3BeginSession(): boolean;
  /** `Pop3BeginSession` as a task. `GetResultBool()` of the task gives the result. */
  Pop3BeginSessionAsync(): Task;
  /** Connects to the POP3 server without a login. */
  Pop3Connect(): boolean;
  /** `Pop3Connect` as a task. `GetResultBool()` of the task gives the result. */
  Pop3ConnectAsync(): Task;
  /** Ends the POP3 session. What was marked is deleted now. */
  Pop3EndSession(): boolean;
  /** `Pop3EndSession` as a task. `GetResultBool()` of the task gives the result. */
  Pop3EndSessionAsync(): Task;
  /** Ends the POP3 session and deletes nothing. */
  Pop3EndSessionNoQuit(): boolean;
  /** `Pop3EndSessionNoQuit` as a task. `GetResultBool()` of the task gives the result. */
  Pop3EndSessionNoQuitAsync(): Task;
  /** Tells the POP3 server that the session goes on. */
  Pop3Noop(): boolean;
  /** `Pop3Noop` as a task. `GetResultBool()` of the task gives the result. */
  Pop3NoopAsync(): Task;
  /** Takes back what was marked for deletion. */
  Pop3Reset(): boolean;
  /** `Pop3Reset` as a task. `GetResultBool()` of the task gives the result. */
  Pop3ResetAsync(): Task;
  /** Sends a POP3 command and gives the first line of the answer. */
  Pop3SendRawCommand(command: string, charset: string): string | null;
  /** `Pop3SendRawCommand` as a task. `GetResultString()` of the task gives the result. */
  Pop3SendRawCommandAsync(command: string, charset: string): Task;
  /** Sends a text over a server, without any other settings. */
  QuickSend(sender: string, recipients: string, subject: string, body: string, server: string): boolean;
  /** `QuickSend` as a task. `GetResultBool()` of the task gives the result. */
  QuickSendAsync(sender: string, recipients: string, subject: string, body: string, server: string): Task;
  /** The e-mail as `SendEmail` would send it: signed, encrypted, with its patterns replaced. */
  RenderToMime(email: Email): string | null;
  /** Appends the e-mail as it would be sent to a `BinData`. */
  RenderToMimeBd(email: Email, out: BinData): boolean;
  /** The e-mail as it would be sent, as bytes. */
  RenderToMimeBytes(email: Email): Buffer;
  /** Appends the e-mail as it would be sent to a `StringBuilder`. */
  RenderToMimeSb(email: Email, out: StringBuilder): boolean;
  /** Sends the e-mails of a bundle. */
  SendBundle(bundle: EmailBundle): boolean;
  /** `SendBundle` as a task. `GetResultBool()` of the task gives the result. */
  SendBundleAsync(bundle: EmailBundle): Task;
  /** Sends an e-mail. The session stays open for the next one. */
  SendEmail(email: Email): boolean;
  /** `SendEmail` as a task. `GetResultBool()` of the task gives the result. */
  SendEmailAsync(email: Email): Task;
  /** Sends MIME text to a list of recipients. */
  SendMime(sender: string, recipients: string, mime: string): boolean;
  /** `SendMime` as a task. `GetResultBool()` of the task gives the result. */
  SendMimeAsync(sender: string, recipients: string, mime: string): Task;
  /** Sends the MIME bytes of a `BinData` to a list of recipients. */
  SendMimeBd(sender: string, recipients: string, mime: BinData): boolean;
  /** `SendMimeBd` as a task. `GetResultBool()` of the task gives the result. */
  SendMimeBdAsync(sender: string, recipients: string, mime: BinData): Task;
  /** Sends MIME bytes, unchanged, to a list of recipients. */
  SendMimeBytes(sender: string, recipients: string, mime: ArrayBufferView): boolean;
  /** `SendMimeBytes` as a task. `GetResultBool()` of the task gives the result. */
  SendMimeBytesAsync(sender: string, recipients: string, mime: ArrayBufferView): Task;
  /** Sends MIME text to the addresses in a file, one a line. */
  SendMimeToList(sender: string, listPath: string, mime: string): boolean;
  /** `SendMimeToList` as a task. `GetResultBool()` of the task gives the result. */
  SendMimeToListAsync(sender: string, listPath: string, mime: string): Task;
  /** Sends an e-mail to many addresses. In the end it has the last recipients. */
  SendToDistributionList(email: Email, addresses: StringArray): boolean;
  /** `SendToDistributionList` as a task. `GetResultBool()` of the task gives the result. */
  SendToDistributionListAsync(email: Email, addresses: StringArray): Task;
  /** The certificate with its key for decrypting. */
  SetDecryptCert(cert: Cert): boolean;
  /** A certificate and its key for decrypting. */
  SetDecryptCert2(cert: Cert, key: PrivateKey): boolean;
  /** The password for `pop3` or `smtp`, from a `SecureString`. */
  SetPassword(protocol: string, password: SecureString): boolean;
  /** The certificate, with its private key, that a server gets to see when it asks for one. A failure leaves none. */
  SetSslClientCert(cert: Cert): boolean;
  /** The client certificate with its private key from PEM, as a text or a path. */
  SetSslClientCertPem(pemOrPath: string, password: string): boolean;
  /** The client certificate with its private key from a PFX file. */
  SetSslClientCertPfx(path: string, password: string): boolean;
  /** Logs in after `SmtpConnect`. */
  SmtpAuthenticate(): boolean;
  /** `SmtpAuthenticate` as a task. `GetResultBool()` of the task gives the result. */
  SmtpAuthenticateAsync(): Task;
  /** Connects to the SMTP server without a login. */
  SmtpConnect(): boolean;
  /** `SmtpConnect` as a task. `GetResultBool()` of the task gives the result. */
  SmtpConnectAsync(): Task;
  /** Tells the SMTP server that the session goes on. */
  SmtpNoop(): boolean;
  /** `SmtpNoop` as a task. `GetResultBool()` of the task gives the result. */
  SmtpNoopAsync(): Task;
  /** Resets the SMTP session. */
  SmtpReset(): boolean;
  /** `SmtpReset` as a task. `GetResultBool()` of the task gives the result. */
  SmtpResetAsync(): Task;
  /** Sends an SMTP command, in base64 if you like, and gives the answer. */
  SmtpSendRawCommand(command: string, charset: string, base64: boolean): string | null;
  /** `SmtpSendRawCommand` as a task. `GetResultString()` of the task gives the result. */
  SmtpSendRawCommandAsync(command: string, charset: string, base64: boolean): Task;
  /** Logs in to the SSH server of the tunnel with a key. */
  SshAuthenticatePk(login: string, key: SshKey): boolean;
  /** `SshAuthenticatePk` as a task. `GetResultBool()` of the task gives the result. */
  SshAuthenticatePkAsync(login: string, key: SshKey): Task;
  /** Logs in to the SSH server of the tunnel with a password. */
  SshAuthenticatePw(login: string, password: string): boolean;
  /** `SshAuthenticatePw` as a task. `GetResultBool()` of the task gives the result. */
  SshAuthenticatePwAsync(login: string, password: string): Task;
  /** Closes the connection to the SSH server. */
  SshCloseTunnel(): boolean;
  /** `SshCloseTunnel` as a task. `GetResultBool()` of the task gives the result. */
  SshCloseTunnelAsync(): Task;
  /** Connects to an SSH server, through which later connections go. Log in next. */
  SshOpenTunnel(host: string, port: number): boolean;
  /** `SshOpenTunnel` as a task. `GetResultBool()` of the task gives the result. */
  SshOpenTunnelAsync(host: string, port: number): Task;
  /** Fetches all e-mails and deletes them on the server, also those that `Filter` rejects. */
  TransferMail(): EmailBundle | null;
  /** `TransferMail` as a task. `LoadTaskResult(task)` of a new `EmailBundle` takes the result. */
  TransferMailAsync(): Task;
  /** Fetches e-mails by their ids, as MIME texts, and deletes them on the server. */
  TransferMultipleMime(uidls: StringArray): StringArray | null;
  /** `TransferMultipleMime` as a task. `LoadTaskResult(task)` of a new `StringArray` takes the result. */
  TransferMultipleMimeAsync(uidls: StringArray): Task;
  /** Uses the certificates and keys of a vault. */
  UseCertVault(vault: XmlCertVault): boolean;
  /** Connects through an `Ssh` object that is connected and logged in. */
  UseSsh(ssh: Ssh): boolean;
  /** Connects through the SSH tunnel of a `Socket`. */
  UseSshTunnel(socket: Socket): boolean;
  /** Whether the POP3 server can be reached. */
  VerifyPopConnection(): boolean;
  /** `VerifyPopConnection` as a task. `GetResultBool()` of the task gives the result. */
  VerifyPopConnectionAsync(): Task;
  /** Whether the login to the POP3 server works. */
  VerifyPopLogin(): boolean;
  /** `VerifyPopLogin` as a task. `GetResultBool()` of the task gives the result. */
  VerifyPopLoginAsync(): Task;
  /** Asks the SMTP server for the recipients without sending. Those that it refuses go into the list. */
  VerifyRecips(email: Email, badAddresses: StringArray): boolean;
  /** `VerifyRecips` as a task. `GetResultBool()` of the task gives the result. */
  VerifyRecipsAsync(email: Email, badAddresses: StringArray): Task;
  /** Whether the SMTP server can be reached. */
  VerifySmtpConnection(): boolean;
  /** `VerifySmtpConnection` as a task. `GetResultBool()` of the task gives the result. */
  VerifySmtpConnectionAsync(): Task;
  /** Whether the login to the SMTP server works. */
  VerifySmtpLogin(): boolean;
  /** `VerifySmtpLogin` as a task. `GetResultBool()` of the task gives the result. */
  VerifySmtpLoginAsync(): Task;
}

/** The mailboxes of an IMAP server. */
export class Mailboxes extends TolvaneObject {
  /** The number of mailboxes. */
  readonly Count: number;
  /** The flags of a mailbox, with commas between them. */
  GetFlags(index: number): string | null;
  /** The index of a mailbox by its name; -1 when there is none. */
  GetMailboxIndex(name: string): number;
  /** The name of a mailbox by its index. */
  GetName(index: number): string | null;
  /** A flag of a mailbox. */
  GetNthFlag(index: number, flagIndex: number): string | null;
  /** The number of flags of a mailbox. */
  GetNumFlags(index: number): number;
  /** Whether a mailbox has a flag, such as `\Sent`. */
  HasFlag(index: number, flag: string): boolean;
  /** Whether a mailbox may have others below it. */
  HasInferiors(index: number): boolean;
  /** Whether the server has marked a mailbox as interesting. */
  IsMarked(index: number): boolean;
  /** Whether a mailbox can be selected. */
  IsSelectable(index: number): boolean;
  /** Takes over the object that a finished task has made; `LastMethodSuccess` stays false. */
  LoadTaskResult(task: Task): void;
}

/** A list of messages on an IMAP server: UIDs, or numbers that count for one session. */
export class MessageSet extends TolvaneObject {
  /** The number of ids. */
  readonly Count: number;
  /** Whether the ids are UIDs. */
  HasUids: boolean;
  /** Whether the list has this id. */
  ContainsId(id: number): boolean;
  /** Reads ids from a text such as `1:3,7`, in place of those that are there. */
  FromCompactString(text: string): boolean;
  /** An id by its index; -1 when there is none. */
  GetId(index: number): number;
  /** Adds an id, unless it is there. */
  InsertId(id: number): void;
  /** Takes over the object that a finished task has made; `LastMethodSuccess` stays false. */
  LoadTaskResult(task: Task): void;
  /** Removes an id. */
  RemoveId(id: number): void;
  /** The ids with commas between them. */
  ToCommaSeparatedStr(): string | null;
  /** The ids in a short form, such as `1:3,7`. */
  ToCompactString(): string | null;
}

export class Mht extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  BaseUrl: string;
  /** Seconds to wait for a connection, 30 at first. */
  ConnectTimeout: number;
  DebugHtmlAfter: string;
  DebugHtmlBefore: string;
  DebugTagCleaning: boolean;
  EmbedImages: boolean;
  EmbedLocalOnly: boolean;
  /** Takes fresh responses from the cache. It needs a cache root. */
  FetchFromCache: boolean;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  IgnoreMustRevalidate: boolean;
  IgnoreNoCache: boolean;
  NoScripts: boolean;
  NtlmAuth: boolean;
  /** How deep the folders below a cache root go: 0 to 2 levels. */
  NumCacheLevels: number;
  /** The number of folders that `AddCacheRoot` has added. */
  readonly NumCacheRoots: number;
  /** Takes an IPv6 address where a name has both kinds. */
  PreferIpv6: boolean;
  PreferMHTScripts: boolean;
  Proxy: string;
  /** The login for the HTTP proxy. */
  ProxyLogin: string;
  /** The password for the HTTP proxy. */
  ProxyPassword: string;
  /** Seconds without a byte from the server after which a call gives up, 60 at first. */
  ReadTimeout: number;
  /** Connects only to servers that prove their name with a valid certificate. It is off at first. */
  RequireSslCertVerify: boolean;
  /** The SOCKS proxy to connect through. It is used when `SocksVersion` is set. */
  SocksHostname: string;
  /** The password for the SOCKS proxy, which only version 5 takes. */
  SocksPassword: string;
  /** The port of the SOCKS proxy, 1080 at first. */
  SocksPort: number;
  /** The login for the SOCKS proxy; empty: none. */
  SocksUsername: string;
  /** 4 or 5; 0: no SOCKS proxy. */
  SocksVersion: number;
  UnpackDirect: boolean;
  UnpackUseRelPaths: boolean;
  /** Puts responses into the cache. It needs a cache root. */
  UpdateCache: boolean;
  UseCids: boolean;
  UseFilename: boolean;
  /** Without a proxy of its own, uses the one that the environment of the process names. */
  UseIEProxy: boolean;
  UseInline: boolean;
  WebSiteLogin: string;
  WebSiteLoginDomain: string;
  WebSitePassword: string;
  /** Adds a folder for the cache. With several, the files are spread over them. */
  AddCacheRoot(directory: string): void;
  AddCustomHeader(name: string, value: string): void;
  AddExternalStyleSheet(url: string): void;
  ClearCustomHeaders(): void;
  ExcludeImagesMatching(pattern: string): void;
  GetAndSaveEML(page: string, path: string): boolean;
  /** `GetAndSaveEML` as a task. `GetResultBool()` of the task gives the result. */
  GetAndSaveEMLAsync(page: string, path: string): Task;
  GetAndSaveMHT(page: string, path: string): boolean;
  /** `GetAndSaveMHT` as a task. `GetResultBool()` of the task gives the result. */
  GetAndSaveMHTAsync(page: string, path: string): Task;
  GetAndZipEML(page: string, entryName: string, zipPath: string): boolean;
  /** `GetAndZipEML` as a task. `GetResultBool()` of the task gives the result. */
  GetAndZipEMLAsync(page: string, entryName: string, zipPath: string): Task;
  GetAndZipMHT(page: string, entryName: string, zipPath: string): boolean;
  /** `GetAndZipMHT` as a task. `GetResultBool()` of the task gives the result. */
  GetAndZipMHTAsync(page: string, entryName: string, zipPath: string): Task;
  /** The path of a cache root. */
  GetCacheRoot(index: number): string | null;
  GetEML(page: string): string | null;
  /** `GetEML` as a task. `GetResultString()` of the task gives the result. */
  GetEMLAsync(page: string): Task;
  GetMHT(page: string): string | null;
  /** `GetMHT` as a task. `GetResultString()` of the task gives the result. */
  GetMHTAsync(page: string): Task;
  HtmlToEML(html: string): string | null;
  /** `HtmlToEML` as a task. `GetResultString()` of the task gives the result. */
  HtmlToEMLAsync(html: string): Task;
  HtmlToEMLFile(html: string, path: string): boolean;
  /** `HtmlToEMLFile` as a task. `GetResultBool()` of the task gives the result. */
  HtmlToEMLFileAsync(html: string, path: string): Task;
  HtmlToMHT(html: string): string | null;
  /** `HtmlToMHT` as a task. `GetResultString()` of the task gives the result. */
  HtmlToMHTAsync(html: string): Task;
  HtmlToMHTFile(html: string, path: string): boolean;
  /** `HtmlToMHTFile` as a task. `GetResultBool()` of the task gives the result. */
  HtmlToMHTFileAsync(html: string, path: string): Task;
  RemoveCustomHeader(name: string): void;
  RestoreDefaults(): void;
  UnpackMHT(path: string, unpackDir: string, htmlFilename: string, partsDir: string): boolean;
  UnpackMHTString(mht: string, unpackDir: string, htmlFilename: string, partsDir: string): boolean;
}

/** A MIME message or one of its parts: headers, bodies, parts within parts, signatures and encryption. */
export class Mime extends LoggingObject {
  /** The line between the parts. */
  Boundary: string;
  /** The charset of the text. */
  Charset: string;
  /** The content type, such as `text/plain`. */
  ContentType: string;
  /** The date and time now, as a header field has it. */
  readonly CurrentDateTime: string;
  /** `attachment` or `inline`. */
  Disposition: string;
  /** How the body is encoded: `base64`, `quoted-printable`, `7bit`, `8bit` or `binary`. */
  Encoding: string;
  /** The file name of the part. */
  Filename: string;
  /** The hash that a signed message names. */
  Micalg: string;
  /** The name that stands beside the content type. */
  Name: string;
  /** For how many certificates the message was encrypted. */
  readonly NumEncryptCerts: number;
  /** The number of header fields. */
  readonly NumHeaderFields: number;
  /** The number of parts directly below this one. */
  readonly NumParts: number;
  /** How many certificates have signed. */
  readonly NumSignerCerts: number;
  /** The hash of OAEP padding, `sha256` at first. */
  OaepHash: string;
  /** The mask hash of OAEP padding, `sha1` at first. */
  OaepMgfHash: string;
  /** Encrypts for RSA keys with OAEP padding in place of the older one. */
  OaepPadding: boolean;
  /** The cipher for encrypting, `aes` at first. */
  Pkcs7CryptAlg: string;
  /** The bits of its key, 128 at first. */
  Pkcs7KeyLength: number;
  /** The kind of signature that a signed message names. */
  Protocol: string;
  /** `PKCS1-V1_5`, as at first, or `RSASSA-PSS`. */
  SigningAlg: string;
  /** The hash of signatures. It is `sha1` at first: set `sha256`. */
  SigningHashAlg: string;
  /** Tells in header fields what `UnwrapSecurity` has found, such as `X-SignaturesValid`, as at first. */
  UnwrapExtras: boolean;
  /** Writes a line for readers that know no multipart messages. */
  UseMmDescription: boolean;
  /** Names signatures `application/x-pkcs7-...`, for old programs, as at first. */
  UseXPkcs7: boolean;
  /** Adds a field with the length of the body. */
  AddContentLength(): void;
  /** A certificate with its key for decrypting. */
  AddDecryptCert(cert: Cert): boolean;
  /** Signs the message, which stays readable for everybody. */
  AddDetachedSignature(cert: Cert): boolean;
  /** The same as `AddDetachedSignature`; `transferHeaderFields` keeps fields such as the subject in front. */
  AddDetachedSignature2(cert: Cert, transferHeaderFields: boolean): boolean;
  /** Signs with a certificate and its key. */
  AddDetachedSignaturePk(cert: Cert, key: PrivateKey): boolean;
  /** Signs with a certificate and its key; `transferHeaderFields` keeps fields such as the subject in front. */
  AddDetachedSignaturePk2(cert: Cert, key: PrivateKey, transferHeaderFields: boolean): boolean;
  /** A recipient for `EncryptN`. */
  AddEncryptCert(cert: Cert): boolean;
  /** Adds a header field beside those with the same name. */
  AddHeaderField(name: string, value: string): boolean;
  /** Certificates and keys for decrypting, from the bytes of a PFX file. */
  AddPfxSourceData(pfx: ArrayBufferView, password: string): boolean;
  /** Certificates and keys for decrypting, from a PFX file. */
  AddPfxSourceFile(path: string, password: string): boolean;
  /** Appends a copy of another message as a part. What is no multipart becomes one. */
  AppendPart(other: Mime): boolean;
  /** Appends a file as a part. */
  AppendPartFromFile(path: string): boolean;
  /** A body in ASN.1, such as a signature, as XML. */
  AsnBodyToXml(): string | null;
  /** Forgets the recipients of `AddEncryptCert`. */
  ClearEncryptCerts(): void;
  /** Whether any part is encrypted. */
  ContainsEncryptedParts(): boolean;
  /** Whether any part is signed. */
  ContainsSignedParts(): boolean;
  /** Encodes bodies with 8 bits so that old servers can pass them on. */
  Convert8Bit(): void;
  /** The part becomes the first of several that say the same. */
  ConvertToMultipartAlt(): boolean;
  /** The part becomes the first of several. Fields that don't speak of its content stay in front. */
  ConvertToMultipartMixed(): boolean;
  /** Signs the message. Only programs that know signatures can read it then. */
  ConvertToSigned(cert: Cert): boolean;
  /** The same as `ConvertToSigned`, with a certificate and its key. */
  ConvertToSignedPk(cert: Cert, key: PrivateKey): boolean;
  /** Decrypts with the keys that the object was given. */
  Decrypt(): boolean;
  /** Decrypts with a certificate and its key. */
  Decrypt2(cert: Cert, key: PrivateKey): boolean;
  /** Decrypts with a certificate that has its key. */
  DecryptUsingCert(cert: Cert): boolean;
  /** Decrypts with a key from the bytes of a PFX file. */
  DecryptUsingPfxData(pfx: ArrayBufferView, password: string): boolean;
  /** Decrypts with a key from a PFX file. */
  DecryptUsingPfxFile(path: string, password: string): boolean;
  /** Encrypts for one certificate. */
  Encrypt(cert: Cert): boolean;
  /** Encrypts for all that `AddEncryptCert` has named. */
  EncryptN(): boolean;
  /** Writes the bodies of all parts into a folder and gives the paths. */
  ExtractPartsToFiles(directory: string): StringArray | null;
  /** The certificate that has issued another one, among those that the object knows. */
  FindIssuer(cert: Cert): Cert | null;
  /** Appends the decoded body to a `BinData`. */
  GetBodyBd(out: BinData): boolean;
  /** The decoded body as bytes. */
  GetBodyBinary(): Buffer;
  /** The decoded body as text. */
  GetBodyDecoded(): string | null;
  /** The body as it stands in the message. */
  GetBodyEncoded(): string | null;
  /** A certificate that can open what was encrypted or decrypted last. */
  GetEncryptCert(index: number): Cert | null;
  /** All that follows the header, with the parts. */
  GetEntireBody(): string | null;
  /** The header as text. */
  GetEntireHead(): string | null;
  /** The value of a header field. */
  GetHeaderField(name: string): string | null;
  /** An attribute in a header field, such as `charset` in `Content-Type`. */
  GetHeaderFieldAttribute(name: string, attribute: string): string | null;
  /** The name of a header field by its index. */
  GetHeaderFieldName(index: number): string | null;
  /** The value of a header field by its index. */
  GetHeaderFieldValue(index: number): string | null;
  /** The whole message as text. */
  GetMime(): string | null;
  /** Appends the whole message to a `BinData`. */
  GetMimeBd(out: BinData): boolean;
  /** The whole message as bytes. */
  GetMimeBytes(): Buffer;
  /** Appends the whole message to a `StringBuilder`. */
  GetMimeSb(out: StringBuilder): boolean;
  /** A part directly below this one. Changes to it change this message. */
  GetPart(index: number): Mime | null;
  /** When a signer has signed, as text. */
  GetSignatureSigningTimeStr(index: number): string | null;
  /** The certificate of a signer by its index. Anybody can make one: compare it with those that you trust. */
  GetSignerCert(index: number): Cert | null;
  /** The certificate of a signer with its issuers. */
  GetSignerCertChain(index: number): CertChain | null;
  /** The tree of parts, as `xml` or `text`. */
  GetStructure(format: string): string | null;
  /** The whole message as XML. */
  GetXml(): string | null;
  /** Whether a signature tells its time. */
  HasSignatureSigningTime(index: number): boolean;
  /** Whether the content type begins with `application/`. */
  IsApplicationData(): boolean;
  /** Whether the part is an attachment. */
  IsAttachment(): boolean;
  /** Whether the content type begins with `audio/`. */
  IsAudio(): boolean;
  /** Whether the part is encrypted. */
  IsEncrypted(): boolean;
  /** Whether the part is HTML. */
  IsHtml(): boolean;
  /** Whether the content type begins with `image/`. */
  IsImage(): boolean;
  /** Whether there are parts below. */
  IsMultipart(): boolean;
  /** Whether the parts below say the same. */
  IsMultipartAlternative(): boolean;
  /** Whether the parts below are of different kinds, such as text and attachments. */
  IsMultipartMixed(): boolean;
  /** Whether the parts below belong together, such as HTML and pictures. */
  IsMultipartRelated(): boolean;
  /** Whether the part is plain text. */
  IsPlainText(): boolean;
  /** Whether the part is signed. */
  IsSigned(): boolean;
  /** Whether the content type begins with `text/`. */
  IsText(): boolean;
  /** Whether the content type begins with `video/`. */
  IsVideo(): boolean;
  /** Whether the part is XML. */
  IsXml(): boolean;
  /** Details about the last call as JSON, where it has some. */
  LastJsonData(): JsonObject | null;
  /** Loads a message from text. */
  LoadMime(text: string): boolean;
  /** Loads a message from a `BinData`. */
  LoadMimeBd(bytes: BinData): boolean;
  /** Loads a message from bytes. */
  LoadMimeBytes(bytes: ArrayBufferView): boolean;
  /** Loads a message from a file. */
  LoadMimeFile(path: string): boolean;
  /** Loads a message from a `StringBuilder`. */
  LoadMimeSb(text: StringBuilder): boolean;
  /** Loads a message from XML text. */
  LoadXml(xml: string): boolean;
  /** Loads a message from an XML file. */
  LoadXmlFile(path: string): boolean;
  /** Begins a part that holds another message. */
  NewMessageRfc822(message: Mime): boolean;
  /** Begins an empty message for parts that say the same. */
  NewMultipartAlternative(): boolean;
  /** Begins an empty message for parts of different kinds. */
  NewMultipartMixed(): boolean;
  /** Begins an empty message for parts that belong together. */
  NewMultipartRelated(): boolean;
  /** Removes a header field, or all with that name. */
  RemoveHeaderField(name: string, allOccurrences: boolean): void;
  /** Removes a part with all that is below it. */
  RemovePart(index: number): boolean;
  /** Writes the decoded body to a file. */
  SaveBody(path: string): boolean;
  /** Writes the whole message to a file. */
  SaveMime(path: string): boolean;
  /** Writes the whole message to a file, as XML. */
  SaveXml(path: string): boolean;
  /** A text becomes the body. The header stays as it is. */
  SetBody(text: string): void;
  /** Bytes become the body, in base64. */
  SetBodyFromBinary(bytes: ArrayBufferView): boolean;
  /** Decodes a text, whose bytes become the body. */
  SetBodyFromEncoded(encoding: string, encoded: string): boolean;
  /** A file becomes the body. Its name tells the content type. */
  SetBodyFromFile(path: string): boolean;
  /** HTML becomes the body. */
  SetBodyFromHtml(text: string): boolean;
  /** Plain text becomes the body. */
  SetBodyFromPlainText(text: string): boolean;
  /** XML becomes the body. */
  SetBodyFromXml(text: string): boolean;
  /** Sets a header field, in place of those with the same name; an empty value removes it. */
  SetHeaderField(name: string, value: string): boolean;
  /** Names a signer whom you expect: from then on only those that were named count. */
  SetVerifyCert(cert: Cert): boolean;
  /**
   * Decrypts the message and takes off its signatures, in all layers. Success proves that a key has signed, not
   * whose.
   */
  UnwrapSecurity(): boolean;
  /** Percent-encodes the body, in the given charset. */
  UrlEncodeBody(charset: string): void;
  /** Uses the certificates and keys of a vault. */
  UseCertVault(vault: XmlCertVault): boolean;
  /**
   * Checks the signature and takes it off. Success proves that a key has signed, not whose: look at
   * `GetSignerCert`.
   */
  Verify(): boolean;
}

/**
 * The messages of an NTLM login, for both sides: the client's `GenType1`, the server's `GenType2`, the client's
 * `GenType3`.
 */
export class Ntlm extends LoggingObject {
  /** The client's random bytes, encoded; empty: each message draws its own. */
  ClientChallenge: string;
  /** The server's name in DNS. */
  DnsComputerName: string;
  /** The server's domain in DNS. */
  DnsDomainName: string;
  /** The Windows domain of the user. */
  Domain: string;
  /** How messages and challenges look as text, `base64` at first. */
  EncodingMode: string;
  /** What is offered or agreed, as letters. */
  Flags: string;
  /** The server's Windows name. */
  NetBiosComputerName: string;
  /** The server's Windows domain. */
  NetBiosDomainName: string;
  /** 2, which is safer, or 1. */
  NtlmVersion: number;
  /** The code page of texts that are not in Unicode. */
  OemCodePage: number;
  /** The password of the user. */
  Password: string;
  /** The server's random bytes, encoded; empty: each message draws its own. */
  ServerChallenge: string;
  /** The name under which the server asks for the login. */
  TargetName: string;
  /** The login of the user. */
  UserName: string;
  /** The name of the client's machine. */
  Workstation: string;
  /** Whether two answers have the same proof of the password. It works for version 1 only. */
  CompareType3(first: string, second: string): boolean;
  /** The client's first message. */
  GenType1(): string | null;
  /** The server's answer to the first message. */
  GenType2(type1: string): string | null;
  /** The client's answer, with the proof that he knows the password. */
  GenType3(type2: string): string | null;
  /** Takes names and flags from a client's answer. */
  LoadType3(message: string): boolean;
  /** The content of a first message, as XML. */
  ParseType1(message: string): string | null;
  /** The content of a server's answer, as XML. */
  ParseType2(message: string): string | null;
  /** The content of a client's answer, as XML. */
  ParseType3(message: string): string | null;
  /** Sets or clears one of the `Flags`. */
  SetFlag(letter: string, on: boolean): boolean;
}

export class OAuth1 extends LoggingObject {
  readonly AuthorizationHeader: string;
  readonly BaseString: string;
  ConsumerKey: string;
  ConsumerSecret: string;
  readonly EncodedSignature: string;
  readonly GeneratedUrl: string;
  readonly HmacKey: string;
  Nonce: string;
  OauthMethod: string;
  OauthUrl: string;
  OauthVersion: string;
  readonly QueryString: string;
  Realm: string;
  readonly Signature: string;
  SignatureMethod: string;
  Timestamp: string;
  Token: string;
  TokenSecret: string;
  AddParam(name: string, value: string): boolean;
  Generate(): boolean;
  GenNonce(numBytes: number): boolean;
  GenTimestamp(): boolean;
  RemoveParam(name: string): boolean;
  SetRsaKey(key: PrivateKey): boolean;
}

/**
 * Gets access tokens for a desktop application: the user signs in with a browser, which comes back to a port of
 * this machine. Open the URL of `StartAuth` in a browser, then call `Monitor`.
 */
export class OAuth2 extends ReportingObject {
  /** The token to send to services. */
  AccessToken: string;
  /** All that the provider has answered, mostly JSON. */
  readonly AccessTokenResponse: string;
  /** The URL that the browser comes back to, if it is not on this machine. */
  AppCallbackUrl: string;
  /**
   * 0 not started, 1 waiting for the browser, 2 asking for the token, 3 answered (look whether there is an
   * `AccessToken`), 4 refused by the user, 5 failed.
   */
  readonly AuthFlowState: number;
  /** The URL where users sign in. */
  AuthorizationEndpoint: string;
  /** The id that the provider has given to your program. */
  ClientId: string;
  /** The secret that belongs to `ClientId`. */
  ClientSecret: string;
  /** Protects the code that the browser brings (PKCE). It is off at first: turn it on. */
  CodeChallenge: boolean;
  /** `S256`, as at first, or `plain`. */
  CodeChallengeMethod: string;
  /** Why the sign-in failed. */
  readonly FailureInfo: string;
  /** The port to which the browser comes back; 0: any. */
  ListenPort: number;
  /** With it, the first free port from `ListenPort` up to this one is taken. */
  ListenPortRangeEnd: number;
  /** The host name in the URL that the browser comes back to, `localhost` at first. */
  LocalHost: string;
  /** The page that the user sees after he has signed in. */
  RedirectAllowHtml: string;
  /** The page that the user sees after he has refused. */
  RedirectDenyHtml: string;
  /** The token that gets new access tokens. */
  RefreshToken: string;
  /** The resource that the token is for, if the provider wants it. */
  Resource: string;
  /** What the token shall allow, in the words of the provider. */
  Scope: string;
  /** The URL that gives tokens. */
  TokenEndpoint: string;
  /** The kind of the token, such as `Bearer`. */
  TokenType: string;
  /** Sends id and secret as a login, not as parameters. */
  UseBasicAuth: boolean;
  /** Stops waiting for the browser. */
  Cancel(): boolean;
  /** A parameter that the browser has brought back. */
  GetRedirectRequestParam(name: string): string | null;
  /** Waits until the user has signed in, or has refused. */
  Monitor(): boolean;
  /** `Monitor` as a task. `GetResultBool()` of the task gives the result. */
  MonitorAsync(): Task;
  /** Gets a new `AccessToken` with the `RefreshToken`. Store that again: it may be a new one. */
  RefreshAccessToken(): boolean;
  /** `RefreshAccessToken` as a task. `GetResultBool()` of the task gives the result. */
  RefreshAccessTokenAsync(): Task;
  /** A header field for the requests of `RefreshAccessToken`. Without a value, it goes. */
  SetRefreshHeader(name: string, value: string): boolean;
  /** `SetRefreshHeader` as a task. `GetResultBool()` of the task gives the result. */
  SetRefreshHeaderAsync(name: string, value: string): Task;
  /** Waits that many milliseconds and blocks the script meanwhile. */
  SleepMs(ms: number): void;
  /** Begins to wait for the browser, and gives the URL to open in it. */
  StartAuth(): string | null;
  /** Asks for tokens over that socket, with its settings. */
  UseConnection(socket: Socket): boolean;
}

export class Pem extends ReportingObject {
  AppendMode: boolean;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  readonly NumCerts: number;
  readonly NumCrls: number;
  readonly NumCsrs: number;
  readonly NumPrivateKeys: number;
  readonly NumPublicKeys: number;
  PrivateKeyFormat: string;
  PublicKeyFormat: string;
  AddCert(cert: Cert, includeChain: boolean): boolean;
  AddItem(itemType: string, encoding: string, itemData: string): boolean;
  AddPrivateKey(key: PrivateKey): boolean;
  AddPrivateKey2(key: PrivateKey, chain: CertChain): boolean;
  AddPublicKey(key: PublicKey): boolean;
  Clear(): boolean;
  GetCert(index: number): Cert | null;
  GetEncodedItem(itemType: string, itemSubType: string, encoding: string, index: number): string | null;
  GetPrivateKey(index: number): PrivateKey | null;
  GetPublicKey(index: number): PublicKey | null;
  LoadP7b(bundle: ArrayBufferView): boolean;
  /** `LoadP7b` as a task. `GetResultBool()` of the task gives the result. */
  LoadP7bAsync(bundle: ArrayBufferView): Task;
  LoadP7bFile(path: string): boolean;
  /** `LoadP7bFile` as a task. `GetResultBool()` of the task gives the result. */
  LoadP7bFileAsync(path: string): Task;
  LoadPem(text: string, password: string): boolean;
  /** `LoadPem` as a task. `GetResultBool()` of the task gives the result. */
  LoadPemAsync(text: string, password: string): Task;
  LoadPemFile(path: string, password: string): boolean;
  /** `LoadPemFile` as a task. `GetResultBool()` of the task gives the result. */
  LoadPemFileAsync(path: string, password: string): Task;
  RemoveCert(index: number): boolean;
  RemovePrivateKey(index: number): boolean;
  ToJks(alias: string, password: string): JavaKeyStore | null;
  ToPem(): string | null;
  ToPemEx(extendedAttrs: boolean, noKeys: boolean, noCerts: boolean, noCaCerts: boolean, encryptAlg: string, password: string): string | null;
  ToPfx(): Pfx | null;
}

export class Pfx extends LoggingObject {
  readonly NumCerts: number;
  readonly NumPrivateKeys: number;
  AddCert(cert: Cert, includeChain: boolean): boolean;
  AddPrivateKey(key: PrivateKey, chain: CertChain): boolean;
  GetCert(index: number): Cert | null;
  GetPrivateKey(index: number): PrivateKey | null;
  LoadPem(text: string, password: string): boolean;
  LoadPfxBytes(bytes: ArrayBufferView, password: string): boolean;
  LoadPfxEncoded(text: string, encoding: string, password: string): boolean;
  LoadPfxFile(path: string, password: string): boolean;
  ToBinary(password: string): Buffer;
  ToEncodedString(password: string, encoding: string): string | null;
  ToFile(password: string, path: string): boolean;
  ToJavaKeyStore(alias: string, password: string): JavaKeyStore | null;
  ToPem(): string | null;
  ToPemEx(extendedAttrs: boolean, noKeys: boolean, noCerts: boolean, noCaCerts: boolean, encryptAlg: string, password: string): string | null;
  UseCertVault(vault: XmlCertVault): boolean;
}

export class PrivateKey extends LoggingObject {
  readonly BitLength: number;
  readonly KeyType: string;
  Pkcs8EncryptAlg: string;
  GetJwk(): string | null;
  GetJwkThumbprint(hashName: string): string | null;
  GetPkcs1(): Buffer;
  GetPkcs1ENC(encoding: string): string | null;
  GetPkcs1Pem(): string | null;
  GetPkcs8(): Buffer;
  GetPkcs8ENC(encoding: string): string | null;
  GetPkcs8Encrypted(password: string): Buffer;
  GetPkcs8EncryptedENC(encoding: string, password: string): string | null;
  GetPkcs8EncryptedPem(password: string): string | null;
  GetPkcs8Pem(): string | null;
  GetPublicKey(): PublicKey | null;
  GetXml(): string | null;
  LoadAnyFormat(bytes: BinData, password: string): boolean;
  LoadEncryptedPem(pem: string, password: string): boolean;
  LoadEncryptedPemFile(path: string, password: string): boolean;
  LoadJwk(json: string): boolean;
  LoadPem(pem: string): boolean;
  LoadPemFile(path: string): boolean;
  LoadPkcs1(der: ArrayBufferView): boolean;
  LoadPkcs1File(path: string): boolean;
  LoadPkcs8(der: ArrayBufferView): boolean;
  LoadPkcs8Encrypted(der: ArrayBufferView, password: string): boolean;
  LoadPkcs8EncryptedFile(path: string, password: string): boolean;
  LoadPkcs8File(path: string): boolean;
  LoadXml(xml: string): boolean;
  LoadXmlFile(path: string): boolean;
  SavePemFile(path: string): boolean;
  SavePkcs1File(path: string): boolean;
  SavePkcs8EncryptedFile(password: string, path: string): boolean;
  SavePkcs8EncryptedPemFile(password: string, path: string): boolean;
  SavePkcs8File(path: string): boolean;
  SavePkcs8PemFile(path: string): boolean;
  SaveXmlFile(path: string): boolean;
}

export class Prng extends LoggingObject {
  PrngName: string;
  AddEntropy(entropy: string, encoding: string): boolean;
  AddEntropyBytes(entropy: ArrayBufferView): boolean;
  ExportEntropy(): string | null;
  FirebasePushId(): string | null;
  GenRandom(count: number, encoding: string): string | null;
  GenRandomBd(count: number, out: BinData): boolean;
  GenRandomBytes(count: number): Buffer;
  GetEntropy(count: number, encoding: string): string | null;
  GetEntropyBytes(count: number): Buffer;
  ImportEntropy(pools: string): boolean;
  RandomInt(low: number, high: number): number;
  RandomPassword(length: number, digit: boolean, bothCases: boolean, oneOf: string, excluded: string): string | null;
  RandomString(length: number, digits: boolean, lowerCase: boolean, upperCase: boolean): string | null;
}

export class PublicKey extends LoggingObject {
  readonly KeySize: number;
  readonly KeyType: string;
  GetDer(shortForm: boolean): Buffer;
  GetEncoded(shortForm: boolean, encoding: string): string | null;
  GetJwk(): string | null;
  GetJwkThumbprint(hashName: string): string | null;
  GetPem(shortForm: boolean): string | null;
  GetXml(): string | null;
  LoadBase64(text: string): boolean;
  LoadFromBinary(der: ArrayBufferView): boolean;
  LoadFromFile(path: string): boolean;
  LoadFromString(text: string): boolean;
  SaveDerFile(shortForm: boolean, path: string): boolean;
  SavePemFile(shortForm: boolean, path: string): boolean;
  SaveXmlFile(path: string): boolean;
}

export class QxDateTime extends LoggingObject {
  readonly IsDst: number;
  readonly UtcOffset: number;
  AddDays(n: number): boolean;
  AddSeconds(n: number): boolean;
  DeSerialize(text: string): void;
  DiffSeconds(other: QxDateTime): number;
  ExpiresWithin(n: number, units: string): boolean;
  GetAsDateTime(local: boolean): Date | null;
  GetAsDateTimeTicks(local: boolean): number;
  GetAsDosDate(local: boolean): number;
  GetAsIso8601(format: string, local: boolean): string | null;
  GetAsOleDate(local: boolean): number;
  GetAsRfc822(local: boolean): string | null;
  GetAsTimestamp(local: boolean): string | null;
  GetAsUnixTime(local: boolean): number;
  GetAsUnixTime64(local: boolean): number;
  GetAsUnixTimeStr(local: boolean): string | null;
  GetDtObj(local: boolean): DtObj | null;
  /** Takes over the object that a finished task has made; `LastMethodSuccess` stays false. */
  LoadTaskResult(task: Task): void;
  OlderThan(n: number, units: string): boolean;
  Serialize(): string | null;
  SetFromCurrentSystemTime(): boolean;
  SetFromDateTime(local: boolean, time: Date): boolean;
  SetFromDateTimeTicks(local: boolean, ticks: number): boolean;
  SetFromDosDate(local: boolean, dateAndTime: number): boolean;
  SetFromDtObj(fields: DtObj): boolean;
  SetFromNtpTime(seconds: number): boolean;
  SetFromOleDate(local: boolean, date: number): boolean;
  SetFromRfc822(text: string): boolean;
  SetFromTimestamp(text: string): boolean;
  SetFromUnixTime(local: boolean, seconds: number): boolean;
  SetFromUnixTime64(local: boolean, seconds: number): boolean;
}

/**
 * Requests to a web service over one connection that is kept. Header fields, parameters, parts and logins stay for
 * the next request. A `FullRequest...` method succeeds when there was an answer: look at `ResponseStatusCode`.
 */
export class Rest extends ReportingObject {
  /** It is only stored: servers refuse folded lines. */
  AllowHeaderFolding: boolean;
  /** It is only stored. */
  AllowHeaderQB: boolean;
  /** The field `Authorization` of all requests. */
  Authorization: string;
  /**
   * Why the last connect failed: 0 it did not, 1 no host name, 2 unknown host, 3 no answer from DNS, 4 aborted, 6
   * time-out, 7 refused, 50 the proxy wants a login, from 100 on TLS (106: invalid certificate).
   */
  readonly ConnectFailReason: number;
  /** Milliseconds to wait for a connection, 30000 at first. */
  ConnectTimeoutMs: number;
  /** Requests go to nobody: `GetLastDebugRequest` shows what would have been sent. */
  DebugMode: boolean;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** The field `Host`, when it must not be the name that `Connect` got. */
  Host: string;
  /** Milliseconds without a byte after which a call gives up, 30000 at first; 0: it waits for hours. */
  IdleTimeoutMs: number;
  /** The header of the last request. */
  readonly LastRequestHeader: string;
  /** The first line of the last request, such as `GET /a HTTP/1.1`. */
  readonly LastRequestStartLine: string;
  /** The number of header fields of the last answer. */
  readonly NumResponseHeaders: number;
  /**
   * The part of a `multipart` body that `AddHeader` and `SetMultipartBody...` mean: `1`, or `2.1` for a part within
   * a part. Empty: the request itself.
   */
  PartSelector: string;
  /** `PercentDone` tells of what is sent, in place of what comes. */
  PercentDoneOnSend: boolean;
  /** The header of the last answer. */
  readonly ResponseHeader: string;
  /** The status of the last answer, such as 200 or 404. */
  readonly ResponseStatusCode: number;
  /** The words beside the status, such as `Not Found`. */
  readonly ResponseStatusText: string;
  /** Sends a stream whose length is known with that length, as at first, instead of in chunks. */
  StreamNonChunked: boolean;
  /** Sets a header field, of the part that `PartSelector` names if there is one. Without a value, the field goes. */
  AddHeader(name: string, value: string): boolean;
  /** Signs the request with the query parameters that a marketplace asks for. */
  AddMwsSignature(verb: string, path: string, host: string, secretKey: string): boolean;
  /** The name, wherever it stands in a path, is replaced by the value. */
  AddPathParam(name: string, value: string): boolean;
  /** Sets a query parameter. Give it plain text: it is encoded on its way. */
  AddQueryParam(name: string, value: string): boolean;
  /** Adds parameters from a text such as `a=1&b=2`. */
  AddQueryParams(query: string): boolean;
  /** Sets a query parameter to the text of a `StringBuilder`. */
  AddQueryParamSb(name: string, value: StringBuilder): boolean;
  /** Removes the header fields. */
  ClearAllHeaders(): boolean;
  /** Removes the parts of the `multipart` body. */
  ClearAllParts(): boolean;
  /** Removes the path parameters. */
  ClearAllPathParams(): boolean;
  /** Removes the query parameters. */
  ClearAllQueryParams(): boolean;
  /** Forgets the login. */
  ClearAuth(): boolean;
  /** Answers go to the results of the methods again. */
  ClearResponseBodyStream(): void;
  /**
   * Connects to a server. With `autoReconnect`, later requests connect again when the server has closed the
   * connection.
   */
  Connect(host: string, port: number, tls: boolean, autoReconnect: boolean): boolean;
  /** `Connect` as a task. `GetResultBool()` of the task gives the result. */
  ConnectAsync(host: string, port: number, tls: boolean, autoReconnect: boolean): Task;
  /** Closes the connection, and ends a request that waits. */
  Disconnect(maxWaitMs: number): boolean;
  /** `Disconnect` as a task. `GetResultBool()` of the task gives the result. */
  DisconnectAsync(maxWaitMs: number): Task;
  /** Sends the bytes of a `BinData` and gets the text of the answer. */
  FullRequestBd(verb: string, path: string, body: BinData, answer: StringBuilder): boolean;
  /** `FullRequestBd` as a task. `GetResultBool()` of the task gives the result. */
  FullRequestBdAsync(verb: string, path: string, body: BinData, answer: StringBuilder): Task;
  /** Sends bytes and gives the text of the answer. */
  FullRequestBinary(verb: string, path: string, body: ArrayBufferView): string | null;
  /** `FullRequestBinary` as a task. `GetResultString()` of the task gives the result. */
  FullRequestBinaryAsync(verb: string, path: string, body: ArrayBufferView): Task;
  /** Sends the query parameters as a form and gives the text of the answer. */
  FullRequestFormUrlEncoded(verb: string, path: string): string | null;
  /** `FullRequestFormUrlEncoded` as a task. `GetResultString()` of the task gives the result. */
  FullRequestFormUrlEncodedAsync(verb: string, path: string): Task;
  /** Sends the parts and gives the text of the answer. */
  FullRequestMultipart(verb: string, path: string): string | null;
  /** `FullRequestMultipart` as a task. `GetResultString()` of the task gives the result. */
  FullRequestMultipartAsync(verb: string, path: string): Task;
  /** Sends a request without a body and gives the text of the answer. */
  FullRequestNoBody(verb: string, path: string): string | null;
  /** `FullRequestNoBody` as a task. `GetResultString()` of the task gives the result. */
  FullRequestNoBodyAsync(verb: string, path: string): Task;
  /** Sends a request without a body and gets the bytes of the answer. */
  FullRequestNoBodyBd(verb: string, path: string, answer: BinData): boolean;
  /** `FullRequestNoBodyBd` as a task. `GetResultBool()` of the task gives the result. */
  FullRequestNoBodyBdAsync(verb: string, path: string, answer: BinData): Task;
  /** Sends a request without a body and gets the text of the answer. */
  FullRequestNoBodySb(verb: string, path: string, answer: StringBuilder): boolean;
  /** `FullRequestNoBodySb` as a task. `GetResultBool()` of the task gives the result. */
  FullRequestNoBodySbAsync(verb: string, path: string, answer: StringBuilder): Task;
  /** Sends the text of a `StringBuilder` and gets the text of the answer. */
  FullRequestSb(verb: string, path: string, body: StringBuilder, answer: StringBuilder): boolean;
  /** `FullRequestSb` as a task. `GetResultBool()` of the task gives the result. */
  FullRequestSbAsync(verb: string, path: string, body: StringBuilder, answer: StringBuilder): Task;
  /** Sends what a stream brings and gives the text of the answer. */
  FullRequestStream(verb: string, path: string, body: Stream): string | null;
  /** `FullRequestStream` as a task. `GetResultString()` of the task gives the result. */
  FullRequestStreamAsync(verb: string, path: string, body: Stream): Task;
  /** Sends a text and gives the text of the answer. */
  FullRequestString(verb: string, path: string, body: string): string | null;
  /** `FullRequestString` as a task. `GetResultString()` of the task gives the result. */
  FullRequestStringAsync(verb: string, path: string, body: string): Task;
  /** What the last request would have sent, in `DebugMode`. */
  GetLastDebugRequest(out: BinData): boolean;
  /** Reads the body of the answer into a `BinData`. */
  ReadRespBd(out: BinData): boolean;
  /** `ReadRespBd` as a task. `GetResultBool()` of the task gives the result. */
  ReadRespBdAsync(out: BinData): Task;
  /** Reads the body of the answer as bytes. */
  ReadRespBodyBinary(): Buffer;
  /** `ReadRespBodyBinary` as a task. `GetResultBytes()` of the task gives the result. */
  ReadRespBodyBinaryAsync(): Task;
  /** Reads the body of the answer into a stream. With `setCharset`, the stream's charset becomes that of the answer. */
  ReadRespBodyStream(out: Stream, setCharset: boolean): boolean;
  /** `ReadRespBodyStream` as a task. `GetResultBool()` of the task gives the result. */
  ReadRespBodyStreamAsync(out: Stream, setCharset: boolean): Task;
  /** Reads the body of the answer as text. */
  ReadRespBodyString(): string | null;
  /** `ReadRespBodyString` as a task. `GetResultString()` of the task gives the result. */
  ReadRespBodyStringAsync(): Task;
  /** Waits for the answer to a `SendReq...` method and gives its status, or -1. Then read the body. */
  ReadResponseHeader(): number;
  /** `ReadResponseHeader` as a task. `GetResultInt()` of the task gives the result. */
  ReadResponseHeaderAsync(): Task;
  /** Reads the text of the answer and appends it to a `StringBuilder`. */
  ReadRespSb(out: StringBuilder): boolean;
  /** `ReadRespSb` as a task. `GetResultBool()` of the task gives the result. */
  ReadRespSbAsync(out: StringBuilder): Task;
  /** Where the last answer redirects to, if it does. */
  RedirectUrl(): Url | null;
  /** Removes a header field. */
  RemoveHeader(name: string): boolean;
  /** Removes a query parameter. */
  RemoveQueryParam(name: string): boolean;
  /** The value of a header field of the last answer. */
  ResponseHdrByName(name: string): string | null;
  /** The name of a header field of the last answer by its index. */
  ResponseHdrName(index: number): string | null;
  /** The value of a header field of the last answer by its index. */
  ResponseHdrValue(index: number): string | null;
  /** Sends a request with the bytes of a `BinData`, and does not wait for the answer. */
  SendReqBd(verb: string, path: string, body: BinData): boolean;
  /** `SendReqBd` as a task. `GetResultBool()` of the task gives the result. */
  SendReqBdAsync(verb: string, path: string, body: BinData): Task;
  /** Sends a request with bytes, and does not wait for the answer. */
  SendReqBinaryBody(verb: string, path: string, body: ArrayBufferView): boolean;
  /** `SendReqBinaryBody` as a task. `GetResultBool()` of the task gives the result. */
  SendReqBinaryBodyAsync(verb: string, path: string, body: ArrayBufferView): Task;
  /** Sends the query parameters as a form, and does not wait for the answer. */
  SendReqFormUrlEncoded(verb: string, path: string): boolean;
  /** `SendReqFormUrlEncoded` as a task. `GetResultBool()` of the task gives the result. */
  SendReqFormUrlEncodedAsync(verb: string, path: string): Task;
  /** Sends a request with the parts, and does not wait for the answer. */
  SendReqMultipart(verb: string, path: string): boolean;
  /** `SendReqMultipart` as a task. `GetResultBool()` of the task gives the result. */
  SendReqMultipartAsync(verb: string, path: string): Task;
  /** Sends a request without a body, and does not wait for the answer: call `ReadResponseHeader` next. */
  SendReqNoBody(verb: string, path: string): boolean;
  /** `SendReqNoBody` as a task. `GetResultBool()` of the task gives the result. */
  SendReqNoBodyAsync(verb: string, path: string): Task;
  /** Sends a request with the text of a `StringBuilder`, and does not wait for the answer. */
  SendReqSb(verb: string, path: string, body: StringBuilder): boolean;
  /** `SendReqSb` as a task. `GetResultBool()` of the task gives the result. */
  SendReqSbAsync(verb: string, path: string, body: StringBuilder): Task;
  /** Sends a request with what a stream brings, and does not wait for the answer. */
  SendReqStreamBody(verb: string, path: string, body: Stream): boolean;
  /** `SendReqStreamBody` as a task. `GetResultBool()` of the task gives the result. */
  SendReqStreamBodyAsync(verb: string, path: string, body: Stream): Task;
  /** Sends a request with a text, and does not wait for the answer. */
  SendReqStringBody(verb: string, path: string, body: string): boolean;
  /** `SendReqStringBody` as a task. `GetResultBool()` of the task gives the result. */
  SendReqStringBodyAsync(verb: string, path: string, body: string): Task;
  /** Signs requests as Amazon's services want it. */
  SetAuthAws(settings: AuthAws): boolean;
  /** Sends the access token of that object. */
  SetAuthAzureAD(tokens: AuthAzureAD): boolean;
  /** Adds the shared access signature of that object. */
  SetAuthAzureSas(settings: AuthAzureSAS): boolean;
  /** Signs requests as Azure Storage wants it. */
  SetAuthAzureStorage(settings: AuthAzureStorage): boolean;
  /** Sends a login and a password. */
  SetAuthBasic(login: string, password: string): boolean;
  /** The same as `SetAuthBasic`, from `SecureString` objects. */
  SetAuthBasicSecure(login: SecureString, password: SecureString): boolean;
  /** Sends the access token of that object. */
  SetAuthGoogle(tokens: AuthGoogle): boolean;
  /** Signs requests by OAuth 1.0a, in a header field or in the query. */
  SetAuthOAuth1(settings: OAuth1, useQueryParams: boolean): boolean;
  /** Sends the access token of that object. */
  SetAuthOAuth2(tokens: OAuth2): boolean;
  /** The bytes of a `BinData` become the body of the part that `PartSelector` names. */
  SetMultipartBodyBd(body: BinData): boolean;
  /** Bytes become the body of the part that `PartSelector` names. */
  SetMultipartBodyBinary(body: ArrayBufferView): boolean;
  /** The text of a `StringBuilder` becomes the body of the part that `PartSelector` names. */
  SetMultipartBodySb(body: StringBuilder): boolean;
  /** What a stream brings becomes the body of the part that `PartSelector` names. */
  SetMultipartBodyStream(body: Stream): boolean;
  /** A text becomes the body of the part that `PartSelector` names. */
  SetMultipartBodyString(body: string): boolean;
  /**
   * Bodies of answers with this status go into a stream: 200, or -200 for all from 200 to 299, or -210 for 210 to
   * 219.
   */
  SetResponseBodyStream(expectedStatus: number, setCharset: boolean, out: Stream): boolean;
  /** Uses the connection of a `Socket`, with its proxies and TLS settings. */
  UseConnection(socket: Socket, autoReconnect: boolean): boolean;
}

export class Rsa extends LoggingObject {
  Charset: string;
  EncodingMode: string;
  LittleEndian: boolean;
  NoUnpad: boolean;
  readonly NumBits: number;
  OaepHash: string;
  OaepMgfHash: string;
  OaepPadding: boolean;
  DecryptBd(data: BinData, usePrivateKey: boolean): boolean;
  DecryptBytes(data: ArrayBufferView, usePrivateKey: boolean): Buffer;
  DecryptBytesENC(data: string, usePrivateKey: boolean): Buffer;
  DecryptString(data: ArrayBufferView, usePrivateKey: boolean): string | null;
  DecryptStringENC(data: string, usePrivateKey: boolean): string | null;
  EncryptBd(data: BinData, usePrivateKey: boolean): boolean;
  EncryptBytes(data: ArrayBufferView, usePrivateKey: boolean): Buffer;
  EncryptBytesENC(data: ArrayBufferView, usePrivateKey: boolean): string | null;
  EncryptString(text: string, usePrivateKey: boolean): Buffer;
  EncryptStringENC(text: string, usePrivateKey: boolean): string | null;
  ExportPrivateKey(): string | null;
  ExportPrivateKeyObj(): PrivateKey | null;
  ExportPublicKey(): string | null;
  ExportPublicKeyObj(): PublicKey | null;
  GenerateKey(numBits: number): boolean;
  ImportPrivateKey(text: string): boolean;
  ImportPrivateKeyObj(key: PrivateKey): boolean;
  ImportPublicKey(text: string): boolean;
  ImportPublicKeyObj(key: PublicKey): boolean;
  OpenSslSignBd(data: BinData): boolean;
  OpenSslSignBytes(data: ArrayBufferView): Buffer;
  OpenSslSignBytesENC(data: ArrayBufferView): string | null;
  OpenSslSignString(text: string): Buffer;
  OpenSslSignStringENC(text: string): string | null;
  OpenSslVerifyBd(signature: BinData): boolean;
  OpenSslVerifyBytes(signature: ArrayBufferView): Buffer;
  OpenSslVerifyBytesENC(signature: string): Buffer;
  OpenSslVerifyString(signature: ArrayBufferView): string | null;
  OpenSslVerifyStringENC(signature: string): string | null;
  SetX509Cert(cert: Cert, usePrivateKey: boolean): boolean;
  SignBd(data: BinData, hashName: string, signature: BinData): boolean;
  SignBytes(data: ArrayBufferView, hashName: string): Buffer;
  SignBytesENC(data: ArrayBufferView, hashName: string): string | null;
  SignHash(hash: ArrayBufferView, hashName: string): Buffer;
  SignHashENC(hash: string, hashName: string): string | null;
  SignString(text: string, hashName: string): Buffer;
  SignStringENC(text: string, hashName: string): string | null;
  SnkToXml(path: string): string | null;
  VerifyBd(data: BinData, hashName: string, signature: BinData): boolean;
  VerifyBytes(data: ArrayBufferView, hashName: string, signature: ArrayBufferView): boolean;
  VerifyBytesENC(data: ArrayBufferView, hashName: string, signature: string): boolean;
  VerifyHash(hash: ArrayBufferView, hashName: string, signature: ArrayBufferView): boolean;
  VerifyHashENC(hash: string, hashName: string, signature: string): boolean;
  VerifyPrivateKey(text: string): boolean;
  VerifyString(text: string, hashName: string, signature: ArrayBufferView): boolean;
  VerifyStringENC(text: string, hashName: string, signature: string): boolean;
}

/** Reads and writes news feeds in the form RSS. An object stands for a feed, a channel, an item or an image. */
export class Rss extends ReportingObject {
  /** The number of channels. */
  readonly NumChannels: number;
  /** The number of items of the channel. */
  readonly NumItems: number;
  /** Adds a channel and gives it. */
  AddNewChannel(): Rss | null;
  /** Adds an image to the channel and gives it. */
  AddNewImage(): Rss | null;
  /** Adds an item to the channel and gives it. */
  AddNewItem(): Rss | null;
  /** Fetches a feed. The call also succeeds when something else came: look at `NumChannels`. */
  DownloadRss(url: string): boolean;
  /** `DownloadRss` as a task. `GetResultBool()` of the task gives the result. */
  DownloadRssAsync(url: string): Task;
  /** An attribute of the first child with that tag. */
  GetAttr(tag: string, name: string): string | null;
  /** A channel by its index. */
  GetChannel(index: number): Rss | null;
  /** The number of children with that tag. */
  GetCount(tag: string): number;
  /** The date in the first child with that tag. */
  GetDateStr(tag: string): string | null;
  /** The image of the channel. */
  GetImage(): Rss | null;
  /** The number in the first child with that tag, or 0. */
  GetInt(tag: string): number;
  /** An item of the channel by its index. */
  GetItem(index: number): Rss | null;
  /** The text of the first child with that tag. */
  GetString(tag: string): string | null;
  /** Reads a feed from a file. */
  LoadRssFile(path: string): boolean;
  /** Reads a feed from a text. A short one such as `feed.xml` names a file. */
  LoadRssString(xml: string): boolean;
  /** An attribute of one of several children with that tag. */
  MGetAttr(tag: string, index: number, name: string): string | null;
  /** The text of one of several children with that tag. */
  MGetString(tag: string, index: number): string | null;
  /** Sets an attribute of one of several children with that tag. */
  MSetAttr(tag: string, index: number, name: string, value: string): boolean;
  /** Sets the text of one of several children with that tag. */
  MSetString(tag: string, index: number, value: string): boolean;
  /** Begins an empty feed. */
  NewRss(): void;
  /** Removes all children with that tag. */
  Remove(tag: string): void;
  /** Sets an attribute of the first child with that tag. */
  SetAttr(tag: string, name: string, value: string): void;
  /** Sets the first child with that tag to the time now. */
  SetDateNow(tag: string): void;
  /** Sets the first child with that tag to a date. */
  SetDateStr(tag: string, date: string): void;
  /** Sets the first child with that tag to a number. */
  SetInt(tag: string, value: number): void;
  /** Sets the text of the first child with that tag, and makes it if there is none. */
  SetString(tag: string, value: string): void;
  /** The feed as XML. */
  ToXmlString(): string | null;
}

/**
 * Files and folders on a server over SSH: connect, log in, call `InitializeSftp`, then upload, download, list and
 * mirror.
 */
export class SFtp extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /** The bytes that `AccumulateBytes` has gathered. */
  readonly AccumulateBuffer: Buffer;
  /**
   * Why the last login failed: 0 it did not, 1 no connection, 2 unusable key, 3 no method that the server accepts,
   * 4 unexpected answer, 5 refused, 6 logged in already, 7 the password must be changed.
   */
  readonly AuthFailReason: number;
  /** The most bytes to receive in a second; 0: no limit. */
  BandwidthThrottleDown: number;
  /** The most bytes to send in a second; 0: no limit. */
  BandwidthThrottleUp: number;
  /** What the client calls itself, beginning with `SSH-2.0-`. */
  ClientIdentifier: string;
  /** The address of this machine to connect from, if it has several; empty: any. */
  ClientIpAddress: string;
  /** Milliseconds to wait for a connection, 30000 at first. */
  ConnectTimeoutMs: number;
  /** The code of the server's last goodbye. */
  readonly DisconnectCode: number;
  /** The reason in the server's last goodbye. */
  readonly DisconnectReason: string;
  /** Remembers sizes, times and rights of remote files, so that questions need no answer of the server. */
  EnableCache: boolean;
  /** Compresses what is sent and received, as at first. It makes fast networks slower. */
  EnableCompression: boolean;
  /** The charset of remote names; empty: UTF-8. */
  FilenameCharset: string;
  /** The only cipher to use, such as `aes256-ctr`; empty: any. */
  ForceCipher: string;
  /** Uses version 3 of the protocol, which all servers know, as at first. */
  ForceV3: boolean;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** The kind of host key to prefer: `RSA` or `DSS`. */
  HostKeyAlg: string;
  /** The fingerprint of the server's key. Compare it before you log in: nobody else does. */
  readonly HostKeyFingerprint: string;
  /** How to log in to the HTTP proxy: `basic`, `digest`, `ntlm` or `negotiate`. */
  HttpProxyAuthMethod: string;
  /** The Windows domain of the proxy login, for NTLM. */
  HttpProxyDomain: string;
  /** The HTTP proxy to connect through; empty: none. */
  HttpProxyHostname: string;
  /** The password for the HTTP proxy. */
  HttpProxyPassword: string;
  /** The port of the HTTP proxy, 80 at first. */
  HttpProxyPort: number;
  /** The login for the HTTP proxy. */
  HttpProxyUsername: string;
  /** Milliseconds without a byte after which a call gives up, 30000 at first. */
  IdleTimeoutMs: number;
  /** Listings have `.` and `..`, too. */
  IncludeDotDirs: boolean;
  /** The server's code for refusing `InitializeSftp`. */
  readonly InitializeFailCode: number;
  /** The server's words for refusing `InitializeSftp`. */
  readonly InitializeFailReason: string;
  /** Whether there is a connection. */
  readonly IsConnected: boolean;
  /** Keeps the steps of the protocol in `SessionLog`. */
  KeepSessionLog: boolean;
  /** The largest packet that the server may send. Set it before `InitializeSftp`. */
  MaxPacketSize: number;
  /** Whether the server wants a new password. */
  readonly PasswordChangeRequested: boolean;
  /** What `PercentDone` counts to: 100, or up to 100000 for finer steps. */
  PercentDoneScale: number;
  /** Takes an IPv6 address where a name has both kinds. */
  PreferIpv6: boolean;
  /** Transferred files keep the time of their last change. */
  PreserveDate: boolean;
  /** The version of the protocol that the server uses. */
  readonly ProtocolVersion: number;
  /** Only names that fit one of these patterns are listed, such as `*.txt;*.md`; empty: all. */
  ReadDirMustMatch: string;
  /** Names that fit one of these patterns are not listed. */
  ReadDirMustNotMatch: string;
  /** What the server calls itself. */
  readonly ServerIdentifier: string;
  /** The steps of the protocol, if `KeepSessionLog` is on. */
  readonly SessionLog: string;
  /** The SOCKS proxy to connect through. It is used when `SocksVersion` is set. */
  SocksHostname: string;
  /** The password for the SOCKS proxy, which only version 5 takes. */
  SocksPassword: string;
  /** The port of the SOCKS proxy, 1080 at first. */
  SocksPort: number;
  /** The login for the SOCKS proxy; empty: none. */
  SocksUsername: string;
  /** 4 or 5; 0: no SOCKS proxy. */
  SocksVersion: number;
  /** The size of the system's receive buffer in bytes. Better leave it to the system, unless you have measured. */
  SoRcvBuf: number;
  /** The size of the system's send buffer in bytes. Better leave it to the system, unless you have measured. */
  SoSndBuf: number;
  /** Mirroring makes local folders also where no file comes in. */
  SyncCreateAllLocalDirs: boolean;
  /** `UploadIgnoreLocalOpenFailures` lets mirroring pass over local files that can't be opened. */
  SyncDirectives: string;
  /** The files that the last mirroring has moved, one a line. */
  SyncedFiles: string;
  /** Only files that fit one of these patterns are mirrored, such as `*.txt;*.md`; empty: all. */
  SyncMustMatch: string;
  /** Only folders that fit one of these patterns are mirrored; empty: all. */
  SyncMustMatchDir: string;
  /** Files that fit one of these patterns are not mirrored. */
  SyncMustNotMatch: string;
  /** Folders that fit one of these patterns are not mirrored. */
  SyncMustNotMatchDir: string;
  /** Sends small pieces at once instead of gathering them for a moment. */
  TcpNoDelay: boolean;
  /** Keywords that change rare details of this object; empty at first. */
  UncommonOptions: string;
  /** How many bytes each packet of an upload has, 32000 at first. */
  UploadChunkSize: number;
  /** Times are in UTC, not in local time. */
  UtcMode: boolean;
  /** The bytes that the current or last transfer has moved, as a number of 32 bits. */
  readonly XferByteCount: number;
  /** The bytes that the current or last transfer has moved. */
  readonly XferByteCount64: number;
  /** Reads from an open file and appends the bytes to `AccumulateBuffer`. Gives their number; -1: failure. */
  AccumulateBytes(handle: string, maxBytes: number): number;
  /** `AccumulateBytes` as a task. `GetResultInt()` of the task gives the result. */
  AccumulateBytesAsync(handle: string, maxBytes: number): Task;
  /** The sum of two numbers that are given as text, for offsets. */
  Add64(a: string, b: string): string | null;
  /** Logs in with a key. */
  AuthenticatePk(login: string, key: SshKey): boolean;
  /** `AuthenticatePk` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticatePkAsync(login: string, key: SshKey): Task;
  /** Logs in with a password. */
  AuthenticatePw(login: string, password: string): boolean;
  /** `AuthenticatePw` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticatePwAsync(login: string, password: string): Task;
  /** Logs in to servers that want both a password and a key. */
  AuthenticatePwPk(login: string, password: string, key: SshKey): boolean;
  /** `AuthenticatePwPk` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticatePwPkAsync(login: string, password: string, key: SshKey): Task;
  /** Logs in with `SecureString` objects. */
  AuthenticateSecPw(login: SecureString, password: SecureString): boolean;
  /** `AuthenticateSecPw` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticateSecPwAsync(login: SecureString, password: SecureString): Task;
  /** Logs in with a password and a key, from `SecureString` objects. */
  AuthenticateSecPwPk(login: SecureString, password: SecureString, key: SshKey): boolean;
  /** `AuthenticateSecPwPk` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticateSecPwPkAsync(login: SecureString, password: SecureString, key: SshKey): Task;
  /** Empties `AccumulateBuffer`. */
  ClearAccumulateBuffer(): void;
  /** Forgets what `EnableCache` has remembered. */
  ClearCache(): void;
  /** Empties `SessionLog`. */
  ClearSessionLog(): void;
  /** Closes a file or folder that `OpenFile` or `OpenDir` has opened. */
  CloseHandle(handle: string): boolean;
  /** `CloseHandle` as a task. `GetResultBool()` of the task gives the result. */
  CloseHandleAsync(handle: string): Task;
  /** Connects to a server. Log in next. */
  Connect(hostname: string, port: number): boolean;
  /** `Connect` as a task. `GetResultBool()` of the task gives the result. */
  ConnectAsync(hostname: string, port: number): Task;
  /** Connects to a server through another one. */
  ConnectThroughSsh(ssh: Ssh, hostname: string, port: number): boolean;
  /** `ConnectThroughSsh` as a task. `GetResultBool()` of the task gives the result. */
  ConnectThroughSshAsync(ssh: Ssh, hostname: string, port: number): Task;
  /** Gives a remote file the times and rights of a local one. */
  CopyFileAttr(localFile: string, file: string, isHandle: boolean): boolean;
  /** `CopyFileAttr` as a task. `GetResultBool()` of the task gives the result. */
  CopyFileAttrAsync(localFile: string, file: string, isHandle: boolean): Task;
  /** Makes a remote folder. */
  CreateDir(path: string): boolean;
  /** `CreateDir` as a task. `GetResultBool()` of the task gives the result. */
  CreateDirAsync(path: string): Task;
  /** Closes the connection. */
  Disconnect(): void;
  /** Downloads a file and appends it to a `BinData`. */
  DownloadBd(remotePath: string, out: BinData): boolean;
  /** `DownloadBd` as a task. `GetResultBool()` of the task gives the result. */
  DownloadBdAsync(remotePath: string, out: BinData): Task;
  /** Downloads an open file. */
  DownloadFile(handle: string, toFilename: string): boolean;
  /** `DownloadFile` as a task. `GetResultBool()` of the task gives the result. */
  DownloadFileAsync(handle: string, toFilename: string): Task;
  /** Downloads a file. */
  DownloadFileByName(remotePath: string, localPath: string): boolean;
  /** `DownloadFileByName` as a task. `GetResultBool()` of the task gives the result. */
  DownloadFileByNameAsync(remotePath: string, localPath: string): Task;
  /** Downloads a text in the given charset and appends it to a `StringBuilder`. */
  DownloadSb(remotePath: string, charset: string, out: StringBuilder): boolean;
  /** `DownloadSb` as a task. `GetResultBool()` of the task gives the result. */
  DownloadSbAsync(remotePath: string, charset: string, out: StringBuilder): Task;
  /** Whether the last read has reached the end of the open file. */
  Eof(handle: string): boolean;
  /** 0: there is no such file; 1 a file, 2 a folder, 3 a symbolic link, 4 and more another thing; -1: nobody knows. */
  FileExists(path: string, followLinks: boolean): number;
  /** `FileExists` as a task. `GetResultInt()` of the task gives the result. */
  FileExistsAsync(path: string, followLinks: boolean): Task;
  /** The server writes an open file to its disk. */
  Fsync(handle: string): boolean;
  /** `Fsync` as a task. `GetResultBool()` of the task gives the result. */
  FsyncAsync(handle: string): Task;
  /** When a file was made. With `isHandle`, `file` is what `OpenFile` has given, else a path. */
  GetFileCreateDt(file: string, followLinks: boolean, isHandle: boolean): QxDateTime | null;
  /** `GetFileCreateDt` as a task. `LoadTaskResult(task)` of a new `QxDateTime` takes the result. */
  GetFileCreateDtAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  /** When a file was made, as text. */
  GetFileCreateTimeStr(file: string, followLinks: boolean, isHandle: boolean): string | null;
  /** `GetFileCreateTimeStr` as a task. `GetResultString()` of the task gives the result. */
  GetFileCreateTimeStrAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  /** The group that a file belongs to. */
  GetFileGroup(file: string, followLinks: boolean, isHandle: boolean): string | null;
  /** `GetFileGroup` as a task. `GetResultString()` of the task gives the result. */
  GetFileGroupAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  /** When a file was last read. */
  GetFileLastAccessDt(file: string, followLinks: boolean, isHandle: boolean): QxDateTime | null;
  /** `GetFileLastAccessDt` as a task. `LoadTaskResult(task)` of a new `QxDateTime` takes the result. */
  GetFileLastAccessDtAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  /** When a file was last read, as text. */
  GetFileLastAccessStr(file: string, followLinks: boolean, isHandle: boolean): string | null;
  /** `GetFileLastAccessStr` as a task. `GetResultString()` of the task gives the result. */
  GetFileLastAccessStrAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  /** When a file was last changed. */
  GetFileLastModifiedDt(file: string, followLinks: boolean, isHandle: boolean): QxDateTime | null;
  /** `GetFileLastModifiedDt` as a task. `LoadTaskResult(task)` of a new `QxDateTime` takes the result. */
  GetFileLastModifiedDtAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  /** When a file was last changed, as text. */
  GetFileLastModifiedStr(file: string, followLinks: boolean, isHandle: boolean): string | null;
  /** `GetFileLastModifiedStr` as a task. `GetResultString()` of the task gives the result. */
  GetFileLastModifiedStrAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  /** The owner of a file. */
  GetFileOwner(file: string, followLinks: boolean, isHandle: boolean): string | null;
  /** `GetFileOwner` as a task. `GetResultString()` of the task gives the result. */
  GetFileOwnerAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  /** The access rights of a file as a number, such as `0o644`. */
  GetFilePermissions(file: string, followLinks: boolean, isHandle: boolean): number;
  /** `GetFilePermissions` as a task. `GetResultInt()` of the task gives the result. */
  GetFilePermissionsAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  /** The size of a file, right only below 2 GB; -1 when there is none. */
  GetFileSize32(file: string, followLinks: boolean, isHandle: boolean): number;
  /** The size of a file; -1 when there is none. */
  GetFileSize64(file: string, followLinks: boolean, isHandle: boolean): number;
  /** The size of a file, as text. */
  GetFileSizeStr(file: string, followLinks: boolean, isHandle: boolean): string | null;
  /** Gives a remote file a second name. */
  HardLink(oldPath: string, newPath: string): boolean;
  /** `HardLink` as a task. `GetResultBool()` of the task gives the result. */
  HardLinkAsync(oldPath: string, newPath: string): Task;
  /** Begins the file transfer session, after the login. */
  InitializeSftp(): boolean;
  /** `InitializeSftp` as a task. `GetResultBool()` of the task gives the result. */
  InitializeSftpAsync(): Task;
  /** Whether the last read from the open file failed. */
  LastReadFailed(handle: string): boolean;
  /** How many bytes the last read from the open file has brought. */
  LastReadNumBytes(handle: string): number;
  /** Opens a remote folder and gives a handle for `ReadDir`. */
  OpenDir(path: string): string | null;
  /** `OpenDir` as a task. `GetResultString()` of the task gives the result. */
  OpenDirAsync(path: string): Task;
  /**
   * Opens a remote file and gives a handle. `access`: `readOnly`, `writeOnly` or `readWrite`. `createDisposition`:
   * `openExisting`, `createNew`, `createTruncate`, `openOrCreate` or `truncateExisting`.
   */
  OpenFile(path: string, access: string, createDisposition: string): string | null;
  /** `OpenFile` as a task. `GetResultString()` of the task gives the result. */
  OpenFileAsync(path: string, access: string, createDisposition: string): Task;
  /** The entries of an open folder. */
  ReadDir(handle: string): SFtpDir | null;
  /** `ReadDir` as a task. `LoadTaskResult(task)` of a new `SFtpDir` takes the result. */
  ReadDirAsync(handle: string): Task;
  /** Reads from an open file and appends the bytes to a `BinData`. */
  ReadFileBd(handle: string, numBytes: number, out: BinData): boolean;
  /** `ReadFileBd` as a task. `GetResultBool()` of the task gives the result. */
  ReadFileBdAsync(handle: string, numBytes: number, out: BinData): Task;
  /** Reads the next bytes of an open file. */
  ReadFileBytes(handle: string, numBytes: number): Buffer;
  /** `ReadFileBytes` as a task. `GetResultBytes()` of the task gives the result. */
  ReadFileBytesAsync(handle: string, numBytes: number): Task;
  /** Reads bytes of an open file from an offset on. */
  ReadFileBytes32(handle: string, offset: number, numBytes: number): Buffer;
  /** Reads bytes of an open file from an offset on. */
  ReadFileBytes64(handle: string, offset: number, numBytes: number): Buffer;
  /** Reads bytes of an open file from an offset on, which is given as text. */
  ReadFileBytes64s(handle: string, offset: string, numBytes: number): Buffer;
  /** Reads the next bytes of an open file as text. */
  ReadFileText(handle: string, numBytes: number, charset: string): string | null;
  /** `ReadFileText` as a task. `GetResultString()` of the task gives the result. */
  ReadFileTextAsync(handle: string, numBytes: number, charset: string): Task;
  /** Reads text of an open file from an offset on. */
  ReadFileText32(handle: string, offset: number, numBytes: number, charset: string): string | null;
  /** Reads text of an open file from an offset on. */
  ReadFileText64(handle: string, offset: number, numBytes: number, charset: string): string | null;
  /** Reads text of an open file from an offset on, which is given as text. */
  ReadFileText64s(handle: string, offset: string, numBytes: number, charset: string): string | null;
  /** Where a symbolic link points to. */
  ReadLink(path: string): string | null;
  /** `ReadLink` as a task. `GetResultString()` of the task gives the result. */
  ReadLinkAsync(path: string): Task;
  /** The absolute path of a remote file. `composePath` is mostly empty. */
  RealPath(originalPath: string, composePath: string): string | null;
  /** `RealPath` as a task. `GetResultString()` of the task gives the result. */
  RealPathAsync(originalPath: string, composePath: string): Task;
  /** Removes an empty remote folder. */
  RemoveDir(path: string): boolean;
  /** `RemoveDir` as a task. `GetResultBool()` of the task gives the result. */
  RemoveDirAsync(path: string): Task;
  /** Deletes a remote file. */
  RemoveFile(path: string): boolean;
  /** `RemoveFile` as a task. `GetResultBool()` of the task gives the result. */
  RemoveFileAsync(path: string): Task;
  /** Renames or moves a remote file or folder. */
  RenameFileOrDir(oldPath: string, newPath: string): boolean;
  /** `RenameFileOrDir` as a task. `GetResultBool()` of the task gives the result. */
  RenameFileOrDirAsync(oldPath: string, newPath: string): Task;
  /** Downloads what a local file still lacks. */
  ResumeDownloadFileByName(remotePath: string, localPath: string): boolean;
  /** `ResumeDownloadFileByName` as a task. `GetResultBool()` of the task gives the result. */
  ResumeDownloadFileByNameAsync(remotePath: string, localPath: string): Task;
  /** Uploads what a remote file still lacks. */
  ResumeUploadFileByName(remotePath: string, localPath: string): boolean;
  /** `ResumeUploadFileByName` as a task. `GetResultBool()` of the task gives the result. */
  ResumeUploadFileByNameAsync(remotePath: string, localPath: string): Task;
  /** Sends a packet without meaning, so that the connection stays open. */
  SendIgnore(): boolean;
  /** `SendIgnore` as a task. `GetResultBool()` of the task gives the result. */
  SendIgnoreAsync(): Task;
  /** Sets when a file was made. */
  SetCreateDt(file: string, isHandle: boolean, date: QxDateTime): boolean;
  /** `SetCreateDt` as a task. `GetResultBool()` of the task gives the result. */
  SetCreateDtAsync(file: string, isHandle: boolean, date: QxDateTime): Task;
  /** Sets when a file was made, with a date as text. */
  SetCreateTimeStr(file: string, isHandle: boolean, date: string): boolean;
  /** `SetCreateTimeStr` as a task. `GetResultBool()` of the task gives the result. */
  SetCreateTimeStrAsync(file: string, isHandle: boolean, date: string): Task;
  /** Sets when a file was last read. */
  SetLastAccessDt(file: string, isHandle: boolean, date: QxDateTime): boolean;
  /** `SetLastAccessDt` as a task. `GetResultBool()` of the task gives the result. */
  SetLastAccessDtAsync(file: string, isHandle: boolean, date: QxDateTime): Task;
  /** Sets when a file was last read, with a date as text. */
  SetLastAccessTimeStr(file: string, isHandle: boolean, date: string): boolean;
  /** `SetLastAccessTimeStr` as a task. `GetResultBool()` of the task gives the result. */
  SetLastAccessTimeStrAsync(file: string, isHandle: boolean, date: string): Task;
  /** Sets when a file was last changed. */
  SetLastModifiedDt(file: string, isHandle: boolean, date: QxDateTime): boolean;
  /** `SetLastModifiedDt` as a task. `GetResultBool()` of the task gives the result. */
  SetLastModifiedDtAsync(file: string, isHandle: boolean, date: QxDateTime): Task;
  /** Sets when a file was last changed, with a date as text. */
  SetLastModifiedTimeStr(file: string, isHandle: boolean, date: string): boolean;
  /** `SetLastModifiedTimeStr` as a task. `GetResultBool()` of the task gives the result. */
  SetLastModifiedTimeStrAsync(file: string, isHandle: boolean, date: string): Task;
  /** Gives a file another owner and group. */
  SetOwnerAndGroup(file: string, isHandle: boolean, owner: string, group: string): boolean;
  /** `SetOwnerAndGroup` as a task. `GetResultBool()` of the task gives the result. */
  SetOwnerAndGroupAsync(file: string, isHandle: boolean, owner: string, group: string): Task;
  /** Sets the access rights of a file, such as `0o644`. */
  SetPermissions(file: string, isHandle: boolean, permissions: number): boolean;
  /** `SetPermissions` as a task. `GetResultBool()` of the task gives the result. */
  SetPermissionsAsync(file: string, isHandle: boolean, permissions: number): Task;
  /** Makes a symbolic link `newPath` that points to `oldPath`. */
  SymLink(oldPath: string, newPath: string): boolean;
  /** `SymLink` as a task. `GetResultBool()` of the task gives the result. */
  SymLinkAsync(oldPath: string, newPath: string): Task;
  /**
   * Downloads what a local folder lacks. Mode 0 all, 1 missing, 2 missing and newer, 3 newer that exist, 5 missing
   * or of other size, 6 missing, newer or of other size, 99 deletes remote files that are not here.
   */
  SyncTreeDownload(remoteRoot: string, localRoot: string, mode: number, recurse: boolean): boolean;
  /** `SyncTreeDownload` as a task. `GetResultBool()` of the task gives the result. */
  SyncTreeDownloadAsync(remoteRoot: string, localRoot: string, mode: number, recurse: boolean): Task;
  /**
   * Uploads what a remote folder lacks. Mode 0 all, 1 missing, 2 missing and newer, 3 newer that exist, 4 missing
   * or of other size, 5 missing, newer or of other size.
   */
  SyncTreeUpload(localRoot: string, remoteRoot: string, mode: number, recurse: boolean): boolean;
  /** `SyncTreeUpload` as a task. `GetResultBool()` of the task gives the result. */
  SyncTreeUploadAsync(localRoot: string, remoteRoot: string, mode: number, recurse: boolean): Task;
  /** Uploads the bytes of a `BinData`. */
  UploadBd(data: BinData, remotePath: string): boolean;
  /** `UploadBd` as a task. `GetResultBool()` of the task gives the result. */
  UploadBdAsync(data: BinData, remotePath: string): Task;
  /** Uploads a local file into an open one. */
  UploadFile(handle: string, fromFilename: string): boolean;
  /** `UploadFile` as a task. `GetResultBool()` of the task gives the result. */
  UploadFileAsync(handle: string, fromFilename: string): Task;
  /** Uploads a file. */
  UploadFileByName(remotePath: string, localPath: string): boolean;
  /** `UploadFileByName` as a task. `GetResultBool()` of the task gives the result. */
  UploadFileByNameAsync(remotePath: string, localPath: string): Task;
  /** Uploads the text of a `StringBuilder` in the given charset. */
  UploadSb(text: StringBuilder, remotePath: string, charset: string, includeBom: boolean): boolean;
  /** `UploadSb` as a task. `GetResultBool()` of the task gives the result. */
  UploadSbAsync(text: StringBuilder, remotePath: string, charset: string, includeBom: boolean): Task;
  /** Writes the bytes of a `BinData` to an open file. */
  WriteFileBd(handle: string, data: BinData): boolean;
  /** `WriteFileBd` as a task. `GetResultBool()` of the task gives the result. */
  WriteFileBdAsync(handle: string, data: BinData): Task;
  /** Writes bytes to an open file. */
  WriteFileBytes(handle: string, data: ArrayBufferView): boolean;
  /** `WriteFileBytes` as a task. `GetResultBool()` of the task gives the result. */
  WriteFileBytesAsync(handle: string, data: ArrayBufferView): Task;
  /** Writes bytes to an open file, from an offset on. */
  WriteFileBytes32(handle: string, offset: number, data: ArrayBufferView): boolean;
  /** Writes bytes to an open file, from an offset on. */
  WriteFileBytes64(handle: string, offset: number, data: ArrayBufferView): boolean;
  /** Writes bytes to an open file, from an offset on that is given as text. */
  WriteFileBytes64s(handle: string, offset: string, data: ArrayBufferView): boolean;
  /** Writes text to an open file. */
  WriteFileText(handle: string, charset: string, text: string): boolean;
  /** `WriteFileText` as a task. `GetResultBool()` of the task gives the result. */
  WriteFileTextAsync(handle: string, charset: string, text: string): Task;
  /** Writes text to an open file, from an offset on. */
  WriteFileText32(handle: string, offset: number, charset: string, text: string): boolean;
  /** Writes text to an open file, from an offset on. */
  WriteFileText64(handle: string, offset: number, charset: string, text: string): boolean;
  /** Writes text to an open file, from an offset on that is given as text. */
  WriteFileText64s(handle: string, offset: string, charset: string, text: string): boolean;
}

/** The entries of a remote folder. */
export class SFtpDir extends TolvaneObject {
  /** The number of entries. */
  readonly NumFilesAndDirs: number;
  /** The path of the folder. */
  readonly OriginalPath: string;
  /** The name of an entry by its index. */
  GetFilename(index: number): string | null;
  /** An entry by its index. */
  GetFileObject(index: number): SFtpFile | null;
  /** Takes over the object that a finished task has made; `LastMethodSuccess` stays false. */
  LoadTaskResult(task: Task): void;
}

/** A file or folder on a server, as a listing shows it. */
export class SFtpFile extends TolvaneObject {
  /** When it was made. */
  readonly CreateTimeStr: string;
  /** The name. */
  readonly Filename: string;
  /** `regular`, `directory`, `symLink`, `special` or `unknown`. */
  readonly FileType: string;
  /** The number of its group. */
  readonly Gid: number;
  /** Its group. */
  readonly Group: string;
  /** Whether one can only append to it. */
  readonly IsAppendOnly: boolean;
  /** Whether it is marked for the next backup. */
  readonly IsArchive: boolean;
  /** Whether the letter case of names in it doesn't matter. */
  readonly IsCaseInsensitive: boolean;
  /** Whether the server keeps it compressed. */
  readonly IsCompressed: boolean;
  /** Whether it is a folder. */
  readonly IsDirectory: boolean;
  /** Whether the server keeps it encrypted. */
  readonly IsEncrypted: boolean;
  /** Whether it is hidden. */
  readonly IsHidden: boolean;
  /** Whether it can't be changed at all. */
  readonly IsImmutable: boolean;
  /** Whether it is read-only. Only servers of version 5 or 6 tell this and the like. */
  readonly IsReadOnly: boolean;
  /** Whether it is a file. */
  readonly IsRegular: boolean;
  /** Whether the server leaves out its empty parts. */
  readonly IsSparse: boolean;
  /** Whether it is a symbolic link. */
  readonly IsSymLink: boolean;
  /** Whether changes are written to the disk at once. */
  readonly IsSync: boolean;
  /** Whether it belongs to the system. */
  readonly IsSystem: boolean;
  /** When it was last read. */
  readonly LastAccessTimeStr: string;
  /** When it was last changed. */
  readonly LastModifiedTimeStr: string;
  /** Its owner. */
  readonly Owner: string;
  /** The access rights as a number, such as `0o644`. */
  readonly Permissions: number;
  /** The size in bytes, right only below 2 GB: ask `Size64`. */
  readonly Size32: number;
  /** The size in bytes. */
  readonly Size64: number;
  /** The size in bytes, as text. */
  readonly SizeStr: string;
  /** The number of its owner. */
  readonly Uid: number;
  /** When it was made. */
  GetCreateDt(): QxDateTime | null;
  /** When it was last read. */
  GetLastAccessDt(): QxDateTime | null;
  /** When it was last changed. */
  GetLastModifiedDt(): QxDateTime | null;
}

/** Copies files and folders over SSH, on a connected and logged-in `Ssh` object: see `UseSsh`. */
export class Scp extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** What `PercentDone` counts to: 100, or up to 100000 for finer steps. */
  PercentDoneScale: number;
  /** The files that the last mirroring has moved, one a line. */
  SyncedFiles: string;
  /** Only files that fit one of these patterns are mirrored, such as `*.txt;*.md`; empty: all. */
  SyncMustMatch: string;
  /** Only folders that fit one of these patterns are mirrored; empty: all. */
  SyncMustMatchDir: string;
  /** Files that fit one of these patterns are not mirrored. */
  SyncMustNotMatch: string;
  /** Folders that fit one of these patterns are not mirrored. */
  SyncMustNotMatchDir: string;
  /** Keywords that change rare details of this object; empty at first. */
  UncommonOptions: string;
  /** The access rights of uploaded files, such as `0644`; empty: those that they have here. */
  UnixPermOverride: string;
  /** Downloads a file and appends it to a `BinData`. */
  DownloadBd(remotePath: string, out: BinData): boolean;
  /** `DownloadBd` as a task. `GetResultBool()` of the task gives the result. */
  DownloadBdAsync(remotePath: string, out: BinData): Task;
  /** Downloads a file. */
  DownloadBinary(remotePath: string): Buffer;
  /** `DownloadBinary` as a task. `GetResultBytes()` of the task gives the result. */
  DownloadBinaryAsync(remotePath: string): Task;
  /** Downloads a file as encoded text. */
  DownloadBinaryEncoded(remotePath: string, encoding: string): string | null;
  /** `DownloadBinaryEncoded` as a task. `GetResultString()` of the task gives the result. */
  DownloadBinaryEncodedAsync(remotePath: string, encoding: string): Task;
  /** Downloads a file to a local one. */
  DownloadFile(remotePath: string, localPath: string): boolean;
  /** `DownloadFile` as a task. `GetResultBool()` of the task gives the result. */
  DownloadFileAsync(remotePath: string, localPath: string): Task;
  /** Downloads a text in the given charset. */
  DownloadString(remotePath: string, charset: string): string | null;
  /** `DownloadString` as a task. `GetResultString()` of the task gives the result. */
  DownloadStringAsync(remotePath: string, charset: string): Task;
  /**
   * Downloads what a local folder lacks. Mode 0 all, 1 missing, 2 missing and newer, 3 newer that exist, 5 missing
   * or of other size, 6 missing, newer or of other size.
   */
  SyncTreeDownload(remoteRoot: string, localRoot: string, mode: number, recurse: boolean): boolean;
  /** `SyncTreeDownload` as a task. `GetResultBool()` of the task gives the result. */
  SyncTreeDownloadAsync(remoteRoot: string, localRoot: string, mode: number, recurse: boolean): Task;
  /**
   * Uploads what a remote folder lacks. Mode 0 all, 1 missing, 2 missing and newer, 3 newer that exist, 4 missing
   * or of other size, 5 missing, newer or of other size.
   */
  SyncTreeUpload(localRoot: string, remoteRoot: string, mode: number, recurse: boolean): boolean;
  /** `SyncTreeUpload` as a task. `GetResultBool()` of the task gives the result. */
  SyncTreeUploadAsync(localRoot: string, remoteRoot: string, mode: number, recurse: boolean): Task;
  /** Uploads the bytes of a `BinData`. */
  UploadBd(remotePath: string, data: BinData): boolean;
  /** `UploadBd` as a task. `GetResultBool()` of the task gives the result. */
  UploadBdAsync(remotePath: string, data: BinData): Task;
  /** Uploads bytes. */
  UploadBinary(remotePath: string, data: ArrayBufferView): boolean;
  /** `UploadBinary` as a task. `GetResultBool()` of the task gives the result. */
  UploadBinaryAsync(remotePath: string, data: ArrayBufferView): Task;
  /** Decodes a text and uploads its bytes. */
  UploadBinaryEncoded(remotePath: string, encoded: string, encoding: string): boolean;
  /** `UploadBinaryEncoded` as a task. `GetResultBool()` of the task gives the result. */
  UploadBinaryEncodedAsync(remotePath: string, encoded: string, encoding: string): Task;
  /** Uploads a local file. */
  UploadFile(localPath: string, remotePath: string): boolean;
  /** `UploadFile` as a task. `GetResultBool()` of the task gives the result. */
  UploadFileAsync(localPath: string, remotePath: string): Task;
  /** Uploads a text in the given charset. */
  UploadString(remotePath: string, text: string, charset: string): boolean;
  /** `UploadString` as a task. `GetResultBool()` of the task gives the result. */
  UploadStringAsync(remotePath: string, text: string, charset: string): Task;
  /** The `Ssh` object that is connected and logged in. */
  UseSsh(ssh: Ssh): boolean;
}

export class SecureString extends TolvaneObject {
  MaintainHash: string;
  ReadOnly: boolean;
  Access(): string | null;
  Append(text: string): boolean;
  AppendSb(text: StringBuilder): boolean;
  AppendSecure(text: SecureString): boolean;
  HashVal(encoding: string): string | null;
  LoadFile(path: string, charset: string): boolean;
  SecStrEquals(other: SecureString): boolean;
  VerifyHash(hash: string, encoding: string): boolean;
}

/** One event of a stream of type `text/event-stream`, taken apart. */
export class ServerSentEvent extends TolvaneObject {
  /** The data; each line ends with CR LF. */
  readonly Data: string;
  /** The name of the event. */
  readonly EventName: string;
  /** The id of the event. */
  readonly LastEventId: string;
  /** Milliseconds that a client shall wait before it connects again. */
  readonly Retry: number;
  /** Takes the lines of an event apart. */
  LoadEvent(text: string): boolean;
}

/**
 * A TCP connection, as a client or a server, with or without TLS, also through proxies and SSH. It can also hold a
 * set of sockets to wait on.
 */
export class Socket extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /** Why the last accept failed: 5 time-out, 6 aborted, 20 nobody listens; 0: it did not. */
  readonly AcceptFailReason: number;
  /** The most bytes to receive in a second; 0: no limit. */
  BandwidthThrottleDown: number;
  /** The most bytes to send in a second; 0: no limit. */
  BandwidthThrottleUp: number;
  /** The byte order of `SendCount` and `ReceiveCount`. Both sides must have the same value. */
  BigEndian: boolean;
  /** The address of this machine to connect from, if it has several; empty: any. */
  ClientIpAddress: string;
  /** The local port to connect from; 0: any. */
  ClientPort: number;
  /**
   * Why the last connect failed: 0 it did not, 1 no host name, 2 unknown host, 3 no answer from DNS, 4 aborted, 6
   * time-out, 7 refused, 50 the proxy wants a login, from 100 on TLS (106: invalid certificate).
   */
  readonly ConnectFailReason: number;
  /** It is only stored. */
  DebugConnectDelayMs: number;
  /** It is only stored. */
  DebugDnsDelayMs: number;
  /** Seconds since `StartTiming`. */
  readonly ElapsedSeconds: number;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** How to log in to the HTTP proxy: `basic`, `digest`, `ntlm` or `negotiate`. */
  HttpProxyAuthMethod: string;
  /** The Windows domain of the proxy login, for NTLM. */
  HttpProxyDomain: string;
  /** Whether connections without TLS go through the HTTP proxy, too. */
  HttpProxyForHttp: boolean;
  /** The HTTP proxy to connect through; empty: none. */
  HttpProxyHostname: string;
  /** The password for the HTTP proxy. */
  HttpProxyPassword: string;
  /** The port of the HTTP proxy, 80 at first. */
  HttpProxyPort: number;
  /** The login for the HTTP proxy. */
  HttpProxyUsername: string;
  /** Whether there is a connection. */
  readonly IsConnected: boolean;
  /** The system asks a silent peer from time to time whether it is still there. */
  KeepAlive: boolean;
  /** Keeps all that is sent and received in `SessionLog`. */
  KeepSessionLog: boolean;
  /** The opposite of `LastMethodSuccess`. */
  readonly LastMethodFailed: boolean;
  /** Takes an IPv6 address where a name has both kinds. */
  ListenIpv6: boolean;
  /** The port on which the socket listens. */
  readonly ListenPort: number;
  /** The address of this end of the connection. */
  readonly LocalIpAddress: string;
  /** The port of this end of the connection. */
  readonly LocalPort: number;
  /**
   * Milliseconds without a byte after which a receive gives up; 0: it waits for hours. What came before is there
   * for the next receive.
   */
  MaxReadIdleMs: number;
  /** Milliseconds without progress after which a send gives up; 0: it waits for hours. */
  MaxSendIdleMs: number;
  /** The address of this machine. */
  readonly MyIpAddress: string;
  /** How many certificates the client has shown. */
  readonly NumReceivedClientCerts: number;
  /** The number of sockets in the set. */
  readonly NumSocketsInSet: number;
  /** How many authorities the server accepts for client certificates. */
  readonly NumSslAcceptableClientCAs: number;
  /** A number of its own for each object. */
  readonly ObjectId: number;
  /** What `PercentDone` counts to: 100, or up to 100000 for finer steps. */
  PercentDoneScale: number;
  /** Takes an IPv6 address where a name has both kinds. */
  PreferIpv6: boolean;
  /** Bytes received since the connection was made. */
  ReceivedCount: number;
  /** What `ReceiveByte`, `ReceiveInt16` and `ReceiveInt32` have received. */
  ReceivedInt: number;
  /**
   * Why the last receive failed: 2 no connection, 5 time-out, 6 aborted, 7 reset by the peer, 10 closed by the
   * peer, 12 another receive is waiting; 0: it did not.
   */
  readonly ReceiveFailReason: number;
  /** How many bytes are read at once. */
  ReceivePacketSize: number;
  /** The address of the peer. */
  readonly RemoteIpAddress: string;
  /** The port of the peer. */
  readonly RemotePort: number;
  /** Connects only to servers that prove their name with a valid certificate. It is off at first. */
  RequireSslCertVerify: boolean;
  /** The socket of the set that methods and properties mean. */
  SelectorIndex: number;
  /** The same, counted among those that `SelectForReading` has found. */
  SelectorReadIndex: number;
  /** The same, counted among those that `SelectForWriting` has found. */
  SelectorWriteIndex: number;
  /**
   * Why the last send failed: 2 no connection, 5 time-out, 6 aborted, 7 reset by the peer, 10 closed by the peer,
   * 12 another send is waiting; 0: it did not.
   */
  readonly SendFailReason: number;
  /** How many bytes are sent at once. */
  SendPacketSize: number;
  /** What was sent and received, if `KeepSessionLog` is on. */
  readonly SessionLog: string;
  /** How bytes look in `SessionLog`: `esc` with escapes, `hex`, or another encoding. */
  SessionLogEncoding: string;
  /** The SOCKS proxy to connect through. It is used when `SocksVersion` is set. */
  SocksHostname: string;
  /** The password for the SOCKS proxy, which only version 5 takes. */
  SocksPassword: string;
  /** The port of the SOCKS proxy, 1080 at first. */
  SocksPort: number;
  /** The login for the SOCKS proxy; empty: none. */
  SocksUsername: string;
  /** 4 or 5; 0: no SOCKS proxy. */
  SocksVersion: number;
  /** The size of the system's receive buffer in bytes. Better leave it to the system, unless you have measured. */
  SoRcvBuf: number;
  /** Lets a server take a port that was in use a moment ago. */
  SoReuseAddr: boolean;
  /** The size of the system's send buffer in bytes. Better leave it to the system, unless you have measured. */
  SoSndBuf: number;
  /** Whether the connection uses TLS. */
  Ssl: boolean;
  /**
   * Names of the cipher suites to offer, with commas between; `best-practices` leaves out the weak ones. Empty:
   * all.
   */
  SslAllowedCiphers: string;
  /** The versions of TLS to use, such as `TLS 1.2 or higher` or `TLS 1.1`; what is unknown means `default`. */
  SslProtocol: string;
  /** The charset of texts that are sent and received. */
  StringCharset: string;
  /** Sends small pieces at once instead of gathering them for a moment. */
  TcpNoDelay: boolean;
  /** The cipher suite that the connection uses. */
  readonly TlsCipherSuite: string;
  /**
   * The public keys that the server may have: hash, encoding and fingerprints, such as `sha256, base64, K87o...`.
   * Empty: any.
   */
  TlsPinSet: string;
  /** The version of TLS that the connection uses. */
  readonly TlsVersion: string;
  /** Any text that you want to keep with the socket. */
  UserData: string;
  /** Waits for a client and gives its socket. With TLS, a silent client holds up the others: see `ConvertToSsl`. */
  AcceptNextConnection(maxWaitMs: number): Socket | null;
  /** `AcceptNextConnection` as a task. `LoadTaskResult(task)` of a new `Socket` takes the result. */
  AcceptNextConnectionAsync(maxWaitMs: number): Task;
  /** Names an authority whose client certificates the server accepts. Call it before `InitSslServer`. */
  AddSslAcceptableClientCaDn(name: string): boolean;
  /** Listens on a port; 0: any that is free, see `ListenPort`. */
  BindAndListen(port: number, backlog: number): boolean;
  /** `BindAndListen` as a task. `GetResultBool()` of the task gives the result. */
  BindAndListenAsync(port: number, backlog: number): Task;
  /** Listens on the first free port of a range, and gives it, or -1. */
  BindAndListenPortRange(firstPort: number, lastPort: number, backlog: number): number;
  /** `BindAndListenPortRange` as a task. `GetResultInt()` of the task gives the result. */
  BindAndListenPortRangeAsync(firstPort: number, lastPort: number, backlog: number): Task;
  /** The text of a GET request. Nothing is sent. */
  BuildHttpGetRequest(url: string): string | null;
  /** 1 when something can be sent at once, 0 when not within that time, -1 without a connection. */
  CheckWriteable(maxWaitMs: number): number;
  /** `CheckWriteable` as a task. `GetResultInt()` of the task gives the result. */
  CheckWriteableAsync(maxWaitMs: number): Task;
  /** Empties `SessionLog`. */
  ClearSessionLog(): void;
  /** Another object for the same connection. */
  CloneSocket(): Socket | null;
  /** Closes the connection, and ends the calls that wait on it. */
  Close(maxWaitMs: number): boolean;
  /** `Close` as a task. `GetResultBool()` of the task gives the result. */
  CloseAsync(maxWaitMs: number): Task;
  /** Connects to a host; `maxWaitMs` 0 leaves the limit to the system. */
  Connect(host: string, port: number, tls: boolean, maxWaitMs: number): boolean;
  /** `Connect` as a task. `GetResultBool()` of the task gives the result. */
  ConnectAsync(host: string, port: number, tls: boolean, maxWaitMs: number): Task;
  /** Ends TLS and goes on in the clear. */
  ConvertFromSsl(): boolean;
  /** `ConvertFromSsl` as a task. `GetResultBool()` of the task gives the result. */
  ConvertFromSslAsync(): Task;
  /** Begins TLS on the connection. An accepted one becomes the server, after `InitSslServer`. */
  ConvertToSsl(): boolean;
  /** `ConvertToSsl` as a task. `GetResultBool()` of the task gives the result. */
  ConvertToSslAsync(): Task;
  /** Forgets the addresses of hosts: the next connect asks again. */
  DnsCacheClear(): void;
  /** The address of a host. */
  DnsLookup(host: string, maxWaitMs: number): string | null;
  /** `DnsLookup` as a task. `GetResultString()` of the task gives the result. */
  DnsLookupAsync(host: string, maxWaitMs: number): Task;
  /** The certificate that this end has shown. */
  GetMyCert(): Cert | null;
  /** A certificate that the client has shown, by its index. */
  GetReceivedClientCert(index: number): Cert | null;
  /** The name of an authority that the server accepts, by its index. */
  GetSslAcceptableClientCaDn(index: number): string | null;
  /** The certificate that the server has shown. */
  GetSslServerCert(): Cert | null;
  /** The certificate, with its private key, for the connections that will be accepted. */
  InitSslServer(cert: Cert): boolean;
  /** Takes over the object that a finished task has made; `LastMethodSuccess` stays false. */
  LoadTaskResult(task: Task): void;
  /** Whether there is something to receive. It does not wait. */
  PollDataAvailable(): boolean;
  /** `PollDataAvailable` as a task. `GetResultBool()` of the task gives the result. */
  PollDataAvailableAsync(): Task;
  /** Waits for bytes and appends them to a `BinData`. */
  ReceiveBd(out: BinData): boolean;
  /** `ReceiveBd` as a task. `GetResultBool()` of the task gives the result. */
  ReceiveBdAsync(out: BinData): Task;
  /** Waits for so many bytes and appends them to a `BinData`. */
  ReceiveBdN(n: number, out: BinData): boolean;
  /** `ReceiveBdN` as a task. `GetResultBool()` of the task gives the result. */
  ReceiveBdNAsync(n: number, out: BinData): Task;
  /** Waits for a byte: see `ReceivedInt`. */
  ReceiveByte(isUnsigned: boolean): boolean;
  /** `ReceiveByte` as a task. `GetResultBool()` of the task gives the result. */
  ReceiveByteAsync(isUnsigned: boolean): Task;
  /** Waits for bytes and gives those that are there. */
  ReceiveBytes(): Buffer;
  /** `ReceiveBytes` as a task. `GetResultBytes()` of the task gives the result. */
  ReceiveBytesAsync(): Task;
  /** The same as `ReceiveBytes`, as encoded text. */
  ReceiveBytesENC(encoding: string): string | null;
  /** `ReceiveBytesENC` as a task. `GetResultString()` of the task gives the result. */
  ReceiveBytesENCAsync(encoding: string): Task;
  /** Waits for so many bytes. */
  ReceiveBytesN(n: number): Buffer;
  /** `ReceiveBytesN` as a task. `GetResultBytes()` of the task gives the result. */
  ReceiveBytesNAsync(n: number): Task;
  /** Waits for bytes and appends them to a file. */
  ReceiveBytesToFile(path: string): boolean;
  /** `ReceiveBytesToFile` as a task. `GetResultBool()` of the task gives the result. */
  ReceiveBytesToFileAsync(path: string): Task;
  /** Receives a number of 4 bytes, as `SendCount` sends it; -1 when it fails. */
  ReceiveCount(): number;
  /** `ReceiveCount` as a task. `GetResultInt()` of the task gives the result. */
  ReceiveCountAsync(): Task;
  /** Waits for a number of 2 bytes: see `ReceivedInt`. */
  ReceiveInt16(bigEndian: boolean, isUnsigned: boolean): boolean;
  /** `ReceiveInt16` as a task. `GetResultBool()` of the task gives the result. */
  ReceiveInt16Async(bigEndian: boolean, isUnsigned: boolean): Task;
  /** Waits for a number of 4 bytes: see `ReceivedInt`. */
  ReceiveInt32(bigEndian: boolean): boolean;
  /** `ReceiveInt32` as a task. `GetResultBool()` of the task gives the result. */
  ReceiveInt32Async(bigEndian: boolean): Task;
  /** Waits for so many bytes and gives them as encoded text. */
  ReceiveNBytesENC(n: number, encoding: string): string | null;
  /** `ReceiveNBytesENC` as a task. `GetResultString()` of the task gives the result. */
  ReceiveNBytesENCAsync(n: number, encoding: string): Task;
  /** Waits for a text and appends it to a `StringBuilder`. */
  ReceiveSb(out: StringBuilder): boolean;
  /** `ReceiveSb` as a task. `GetResultBool()` of the task gives the result. */
  ReceiveSbAsync(out: StringBuilder): Task;
  /** Waits for a text and gives what is there. */
  ReceiveString(): string | null;
  /** `ReceiveString` as a task. `GetResultString()` of the task gives the result. */
  ReceiveStringAsync(): Task;
  /** The same as `ReceiveString`, with at most so many bytes. */
  ReceiveStringMaxN(maxBytes: number): string | null;
  /** `ReceiveStringMaxN` as a task. `GetResultString()` of the task gives the result. */
  ReceiveStringMaxNAsync(maxBytes: number): Task;
  /** Receives text up to a byte, and drops that byte. */
  ReceiveStringUntilByte(last: number): string | null;
  /** `ReceiveStringUntilByte` as a task. `GetResultString()` of the task gives the result. */
  ReceiveStringUntilByteAsync(last: number): Task;
  /** Receives a line, with its CR LF. */
  ReceiveToCRLF(): string | null;
  /** `ReceiveToCRLF` as a task. `GetResultString()` of the task gives the result. */
  ReceiveToCRLFAsync(): Task;
  /** Receives bytes up to a byte, and that byte, too. */
  ReceiveUntilByte(last: number): Buffer;
  /** `ReceiveUntilByte` as a task. `GetResultBytes()` of the task gives the result. */
  ReceiveUntilByteAsync(last: number): Task;
  /** Receives bytes up to a byte, with it, and appends them to a `BinData`. */
  ReceiveUntilByteBd(last: number, out: BinData): boolean;
  /** `ReceiveUntilByteBd` as a task. `GetResultBool()` of the task gives the result. */
  ReceiveUntilByteBdAsync(last: number, out: BinData): Task;
  /** Receives text up to and with the given one. */
  ReceiveUntilMatch(match: string): string | null;
  /** `ReceiveUntilMatch` as a task. `GetResultString()` of the task gives the result. */
  ReceiveUntilMatchAsync(match: string): Task;
  /** Waits until sockets of the set have something to receive. Gives their number, or -1. */
  SelectForReading(timeoutMs: number): number;
  /** `SelectForReading` as a task. `GetResultInt()` of the task gives the result. */
  SelectForReadingAsync(timeoutMs: number): Task;
  /** Waits until something can be sent on sockets of the set. Gives their number, or -1. */
  SelectForWriting(timeoutMs: number): number;
  /** `SelectForWriting` as a task. `GetResultInt()` of the task gives the result. */
  SelectForWritingAsync(timeoutMs: number): Task;
  /** Sends so many bytes of a `BinData` from an offset on; `n` 0: all. */
  SendBd(data: BinData, offset: number, n: number): boolean;
  /** `SendBd` as a task. `GetResultBool()` of the task gives the result. */
  SendBdAsync(data: BinData, offset: number, n: number): Task;
  /** Sends one byte. */
  SendByte(value: number): boolean;
  /** `SendByte` as a task. `GetResultBool()` of the task gives the result. */
  SendByteAsync(value: number): Task;
  /** Sends bytes. */
  SendBytes(data: ArrayBufferView): boolean;
  /** `SendBytes` as a task. `GetResultBool()` of the task gives the result. */
  SendBytesAsync(data: ArrayBufferView): Task;
  /** Decodes a text and sends its bytes. */
  SendBytesENC(encoded: string, encoding: string): boolean;
  /** `SendBytesENC` as a task. `GetResultBool()` of the task gives the result. */
  SendBytesENCAsync(encoded: string, encoding: string): Task;
  /** Sends a number in 4 bytes: see `BigEndian`. */
  SendCount(count: number): boolean;
  /** `SendCount` as a task. `GetResultBool()` of the task gives the result. */
  SendCountAsync(count: number): Task;
  /** Sends a number in 2 bytes. */
  SendInt16(value: number, bigEndian: boolean): boolean;
  /** `SendInt16` as a task. `GetResultBool()` of the task gives the result. */
  SendInt16Async(value: number, bigEndian: boolean): Task;
  /** Sends a number in 4 bytes. */
  SendInt32(value: number, bigEndian: boolean): boolean;
  /** `SendInt32` as a task. `GetResultBool()` of the task gives the result. */
  SendInt32Async(value: number, bigEndian: boolean): Task;
  /** Sends the text of a `StringBuilder`, in `StringCharset`. */
  SendSb(text: StringBuilder): boolean;
  /** `SendSb` as a task. `GetResultBool()` of the task gives the result. */
  SendSbAsync(text: StringBuilder): Task;
  /** Sends a text, in `StringCharset`. */
  SendString(text: string): boolean;
  /** `SendString` as a task. `GetResultBool()` of the task gives the result. */
  SendStringAsync(text: string): Task;
  /** Wakes a machine by its network address, such as `00112233AABB`. */
  SendWakeOnLan(macHex: string, port: number, broadcastIp: string): boolean;
  /** The same as `SendWakeOnLan`, with the machine's password. */
  SendWakeOnLan2(macHex: string, port: number, broadcastIp: string, passwordHex: string): boolean;
  /** The certificate, with its private key, that a server gets to see when it asks for one. A failure leaves none. */
  SetSslClientCert(cert: Cert): boolean;
  /** The client certificate with its private key from PEM, as a text or a path. */
  SetSslClientCertPem(pemOrPath: string, password: string): boolean;
  /** The client certificate with its private key from a PFX file. */
  SetSslClientCertPfx(path: string, password: string): boolean;
  /** Waits that many milliseconds and blocks the script meanwhile. */
  SleepMs(ms: number): void;
  /** Logs in to the SSH server of the tunnel with a key. */
  SshAuthenticatePk(login: string, key: SshKey): boolean;
  /** `SshAuthenticatePk` as a task. `GetResultBool()` of the task gives the result. */
  SshAuthenticatePkAsync(login: string, key: SshKey): Task;
  /** Logs in to the SSH server of the tunnel with a password. */
  SshAuthenticatePw(login: string, password: string): boolean;
  /** `SshAuthenticatePw` as a task. `GetResultBool()` of the task gives the result. */
  SshAuthenticatePwAsync(login: string, password: string): Task;
  /** Closes the connection to the SSH server. */
  SshCloseTunnel(): boolean;
  /** `SshCloseTunnel` as a task. `GetResultBool()` of the task gives the result. */
  SshCloseTunnelAsync(): Task;
  /** A socket that the SSH server connects to a host. */
  SshOpenChannel(host: string, port: number, tls: boolean, maxWaitMs: number): Socket | null;
  /** `SshOpenChannel` as a task. `LoadTaskResult(task)` of a new `Socket` takes the result. */
  SshOpenChannelAsync(host: string, port: number, tls: boolean, maxWaitMs: number): Task;
  /** Connects to an SSH server, through which later connections go. Log in next. */
  SshOpenTunnel(host: string, port: number): boolean;
  /** `SshOpenTunnel` as a task. `GetResultBool()` of the task gives the result. */
  SshOpenTunnelAsync(host: string, port: number): Task;
  /** Starts the clock of `ElapsedSeconds`. */
  StartTiming(): void;
  /** Takes over the connection of another socket, which is left without. */
  TakeConnection(socket: Socket): boolean;
  /** The connection of another socket becomes a member of this set. */
  TakeSocket(socket: Socket): boolean;
  /** Makes new keys for the connection. */
  TlsRenegotiate(): boolean;
  /** `TlsRenegotiate` as a task. `GetResultBool()` of the task gives the result. */
  TlsRenegotiateAsync(): Task;
  /** Connects through an `Ssh` object that is connected and logged in. */
  UseSsh(ssh: Ssh): boolean;
}

/** Walks through the pages of a website, link by link. */
export class Spider extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /** Passes over pages that need TLS. */
  AvoidHttps: boolean;
  /** A folder that keeps the pages for the next time. */
  CacheDir: string;
  /** Cuts URLs at `?`, so that a page counts once. */
  ChopAtQuery: boolean;
  /** Seconds to wait for a connection, 30 at first. */
  ConnectTimeout: number;
  /** The host that is walked through. */
  readonly Domain: string;
  /** Takes fresh responses from the cache. It needs a cache root. */
  FetchFromCache: boolean;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** Whether the last response came from the cache. */
  readonly LastFromCache: boolean;
  /** The page that was fetched last. */
  readonly LastHtml: string;
  /** The description in its head. */
  readonly LastHtmlDescription: string;
  /** The keywords in its head. */
  readonly LastHtmlKeywords: string;
  /** Its title. */
  readonly LastHtmlTitle: string;
  /** When it changed last, as the server says. */
  readonly LastModDateStr: string;
  /** Its URL. */
  readonly LastUrl: string;
  /** The most bytes that a response may have; 0: no limit. */
  MaxResponseSize: number;
  /** Longer URLs are refused. */
  MaxUrlLen: number;
  /** The number of patterns of `AddAvoidPattern`. */
  readonly NumAvoidPatterns: number;
  /** How many pages could not be fetched. */
  readonly NumFailed: number;
  /** How many links to other hosts were found. */
  readonly NumOutboundLinks: number;
  /** How many pages were fetched. */
  readonly NumSpidered: number;
  /** How many pages wait in the queue. */
  readonly NumUnspidered: number;
  /** Takes an IPv6 address where a name has both kinds. */
  PreferIpv6: boolean;
  /** The HTTP proxy's host name; empty: none. */
  ProxyDomain: string;
  /** The login for the HTTP proxy. */
  ProxyLogin: string;
  /** The password for the HTTP proxy. */
  ProxyPassword: string;
  /** The port of the HTTP proxy, 80 at first. */
  ProxyPort: number;
  /** Seconds without a byte from the server after which a call gives up, 60 at first. */
  ReadTimeout: number;
  /** Puts responses into the cache. It needs a cache root. */
  UpdateCache: boolean;
  /** What the client calls itself. */
  UserAgent: string;
  /** After so many pages no new ones are queued; 0: no limit. */
  WindDownCount: number;
  /** Links to other hosts that fit the pattern are not listed. */
  AddAvoidOutboundLinkPattern(pattern: string): void;
  /** URLs that fit the pattern are passed over. `*` stands for any characters, and the pattern covers the whole URL. */
  AddAvoidPattern(pattern: string): void;
  /** Only URLs that fit one of these patterns are fetched. */
  AddMustMatchPattern(pattern: string): void;
  /** Puts a page of the same host into the queue. */
  AddUnspidered(url: string): void;
  /** A URL in the form in which the queue keeps it. */
  CanonicalizeUrl(url: string): string | null;
  /** Forgets the pages that could not be fetched. */
  ClearFailedUrls(): void;
  /** Forgets the links to other hosts. */
  ClearOutboundLinks(): void;
  /** Forgets the pages that were fetched. */
  ClearSpideredUrls(): void;
  /** Fetches the next page of the queue and queues its links. False when the queue is empty. */
  CrawlNext(): boolean;
  /** `CrawlNext` as a task. `GetResultBool()` of the task gives the result. */
  CrawlNextAsync(): Task;
  /** The `robots.txt` of the host, with its rules for programs such as this one. */
  FetchRobotsText(): string | null;
  /** `FetchRobotsText` as a task. `GetResultString()` of the task gives the result. */
  FetchRobotsTextAsync(): Task;
  /** A pattern of `AddAvoidPattern` by its index. */
  GetAvoidPattern(index: number): string | null;
  /** The last two or three parts of a host name, such as `example.co.uk`. */
  GetBaseDomain(domain: string): string | null;
  /** A page that could not be fetched, by its index. */
  GetFailedUrl(index: number): string | null;
  /** A link to another host by its index. */
  GetOutboundLink(index: number): string | null;
  /** A page that was fetched, by its index. */
  GetSpideredUrl(index: number): string | null;
  /** A page that waits in the queue, by its index. */
  GetUnspideredUrl(index: number): string | null;
  /** The host in a URL. */
  GetUrlDomain(url: string): string | null;
  /** Begins with a host, or with a page of it. */
  Initialize(domainOrUrl: string): void;
  /** Fetches the last page once more. */
  RecrawlLast(): boolean;
  /** `RecrawlLast` as a task. `GetResultBool()` of the task gives the result. */
  RecrawlLastAsync(): Task;
  /** Takes a page out of the queue. */
  SkipUnspidered(index: number): void;
  /** Waits that many milliseconds and blocks the script meanwhile. */
  SleepMs(ms: number): void;
}

/**
 * Commands and shells on a server over SSH, and tunnels for other classes. `QuickCommand` runs a command; the
 * `Channel...` methods do it step by step.
 */
export class Ssh extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /**
   * Why the last login failed: 0 it did not, 1 no connection, 2 unusable key, 3 no method that the server accepts,
   * 4 unexpected answer, 5 refused, 6 logged in already, 7 the password must be changed.
   */
  readonly AuthFailReason: number;
  /** `ChannelSendString` sends `^C` as the key Control-C. */
  CaretControl: boolean;
  /** The server's code for refusing the last channel. */
  readonly ChannelOpenFailCode: number;
  /** The server's words for refusing the last channel. */
  readonly ChannelOpenFailReason: string;
  /** What the client calls itself, beginning with `SSH-2.0-`. */
  ClientIdentifier: string;
  /** The address of this machine to connect from, if it has several; empty: any. */
  ClientIpAddress: string;
  /** The local port to connect from; 0: any. */
  ClientPort: number;
  /** Milliseconds to wait for a connection, 30000 at first. */
  ConnectTimeoutMs: number;
  /** The code of the server's last goodbye. */
  readonly DisconnectCode: number;
  /** The reason in the server's last goodbye. */
  readonly DisconnectReason: string;
  /** Compresses what is sent and received, as at first. It makes fast networks slower. */
  EnableCompression: boolean;
  /** The only cipher to use, such as `aes256-ctr`; empty: any. */
  ForceCipher: string;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** The kind of host key to prefer: `RSA` or `DSS`. */
  HostKeyAlg: string;
  /** The fingerprint of the server's key. Compare it before you log in: nobody else does. */
  readonly HostKeyFingerprint: string;
  /** How to log in to the HTTP proxy: `basic`, `digest`, `ntlm` or `negotiate`. */
  HttpProxyAuthMethod: string;
  /** The Windows domain of the proxy login, for NTLM. */
  HttpProxyDomain: string;
  /** The HTTP proxy to connect through; empty: none. */
  HttpProxyHostname: string;
  /** The password for the HTTP proxy. */
  HttpProxyPassword: string;
  /** The port of the HTTP proxy, 80 at first. */
  HttpProxyPort: number;
  /** The login for the HTTP proxy. */
  HttpProxyUsername: string;
  /** Milliseconds without a byte after which a wait gives up, 30000 at first; 0: it waits for hours. */
  IdleTimeoutMs: number;
  /** Whether there is a connection. */
  readonly IsConnected: boolean;
  /** Keeps the steps of the protocol in `SessionLog`. */
  KeepSessionLog: boolean;
  /** The largest packet that the server may send. */
  MaxPacketSize: number;
  /** The number of channels. */
  readonly NumOpenChannels: number;
  /** Whether the server wants a new password. */
  readonly PasswordChangeRequested: boolean;
  /** Takes an IPv6 address where a name has both kinds. */
  PreferIpv6: boolean;
  /** The most milliseconds that one reading call takes; 0: no limit. */
  ReadTimeoutMs: number;
  /** The charset of commands, UTF-8 at first. */
  ReqExecCharset: string;
  /** What the server calls itself. */
  readonly ServerIdentifier: string;
  /** The steps of the protocol, if `KeepSessionLog` is on. */
  readonly SessionLog: string;
  /** The SOCKS proxy to connect through. It is used when `SocksVersion` is set. */
  SocksHostname: string;
  /** The password for the SOCKS proxy, which only version 5 takes. */
  SocksPassword: string;
  /** The port of the SOCKS proxy, 1080 at first. */
  SocksPort: number;
  /** The login for the SOCKS proxy; empty: none. */
  SocksUsername: string;
  /** 4 or 5; 0: no SOCKS proxy. */
  SocksVersion: number;
  /** The size of the system's receive buffer in bytes. Better leave it to the system, unless you have measured. */
  SoRcvBuf: number;
  /** The size of the system's send buffer in bytes. Better leave it to the system, unless you have measured. */
  SoSndBuf: number;
  /** What commands print as errors comes among the rest, as at first. Set it before a command starts. */
  StderrToStdout: boolean;
  /** Takes colours and the like out of received text, as at first. */
  StripColorCodes: boolean;
  /** Sends small pieces at once instead of gathering them for a moment. */
  TcpNoDelay: boolean;
  /** Keywords that change rare details of this object; empty at first. */
  UncommonOptions: string;
  /** What the server says before the login. */
  UserAuthBanner: string;
  /** Logs in with a key. */
  AuthenticatePk(login: string, key: SshKey): boolean;
  /** `AuthenticatePk` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticatePkAsync(login: string, key: SshKey): Task;
  /** Logs in with a password. */
  AuthenticatePw(login: string, password: string): boolean;
  /** `AuthenticatePw` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticatePwAsync(login: string, password: string): Task;
  /** Logs in to servers that want both a password and a key. */
  AuthenticatePwPk(login: string, password: string, key: SshKey): boolean;
  /** `AuthenticatePwPk` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticatePwPkAsync(login: string, password: string, key: SshKey): Task;
  /** Logs in with `SecureString` objects. */
  AuthenticateSecPw(login: SecureString, password: SecureString): boolean;
  /** `AuthenticateSecPw` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticateSecPwAsync(login: SecureString, password: SecureString): Task;
  /** Logs in with a password and a key, from `SecureString` objects. */
  AuthenticateSecPwPk(login: SecureString, password: SecureString, key: SshKey): boolean;
  /** `AuthenticateSecPwPk` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticateSecPwPkAsync(login: SecureString, password: SecureString, key: SshKey): Task;
  /** Whether a channel is in the list. */
  ChannelIsOpen(channel: number): boolean;
  /** How many bytes a channel has for you. It waits up to so many milliseconds for some; then -2, or 0 at the end. */
  ChannelPoll(channel: number, maxWaitMs: number): number;
  /** `ChannelPoll` as a task. `GetResultInt()` of the task gives the result. */
  ChannelPollAsync(channel: number, maxWaitMs: number): Task;
  /** Waits for data and gives the number of bytes; 0: the end; -1: failure. `GetReceivedText` gives them to you. */
  ChannelRead(channel: number): number;
  /** `ChannelRead` as a task. `GetResultInt()` of the task gives the result. */
  ChannelReadAsync(channel: number): Task;
  /** Reads until nothing comes for so many milliseconds, and gives the number of bytes; -2: nothing came. */
  ChannelReadAndPoll(channel: number, pollMs: number): number;
  /** `ChannelReadAndPoll` as a task. `GetResultInt()` of the task gives the result. */
  ChannelReadAndPollAsync(channel: number, pollMs: number): Task;
  /** The same as `ChannelReadAndPoll`, but stops after so many bytes. */
  ChannelReadAndPoll2(channel: number, pollMs: number, maxBytes: number): number;
  /** `ChannelReadAndPoll2` as a task. `GetResultInt()` of the task gives the result. */
  ChannelReadAndPoll2Async(channel: number, pollMs: number, maxBytes: number): Task;
  /** Whether the server has closed the channel. */
  ChannelReceivedClose(channel: number): boolean;
  /** Whether the server has said that no more data comes. */
  ChannelReceivedEof(channel: number): boolean;
  /** Whether the command has ended with a status. */
  ChannelReceivedExitStatus(channel: number): boolean;
  /** Reads until the server closes the channel. */
  ChannelReceiveToClose(channel: number): boolean;
  /** `ChannelReceiveToClose` as a task. `GetResultBool()` of the task gives the result. */
  ChannelReceiveToCloseAsync(channel: number): Task;
  /** Reads until a text has come, which stays there: take it with `GetReceivedTextS`. */
  ChannelReceiveUntilMatch(channel: number, text: string, charset: string, caseSensitive: boolean): boolean;
  /** `ChannelReceiveUntilMatch` as a task. `GetResultBool()` of the task gives the result. */
  ChannelReceiveUntilMatchAsync(channel: number, text: string, charset: string, caseSensitive: boolean): Task;
  /** Reads until one of several texts has come. */
  ChannelReceiveUntilMatchN(channel: number, texts: StringArray, charset: string, caseSensitive: boolean): boolean;
  /** `ChannelReceiveUntilMatchN` as a task. `GetResultBool()` of the task gives the result. */
  ChannelReceiveUntilMatchNAsync(channel: number, texts: StringArray, charset: string, caseSensitive: boolean): Task;
  /** Forgets a channel with all that is known about it. */
  ChannelRelease(channel: number): void;
  /** Closes a channel. */
  ChannelSendClose(channel: number): boolean;
  /** `ChannelSendClose` as a task. `GetResultBool()` of the task gives the result. */
  ChannelSendCloseAsync(channel: number): Task;
  /** Sends bytes, such as input for a command. */
  ChannelSendData(channel: number, bytes: ArrayBufferView): boolean;
  /** `ChannelSendData` as a task. `GetResultBool()` of the task gives the result. */
  ChannelSendDataAsync(channel: number, bytes: ArrayBufferView): Task;
  /** Tells the command that its input has ended. */
  ChannelSendEof(channel: number): boolean;
  /** `ChannelSendEof` as a task. `GetResultBool()` of the task gives the result. */
  ChannelSendEofAsync(channel: number): Task;
  /** Sends text, in the given charset. A shell needs a line end after each command. */
  ChannelSendString(channel: number, text: string, charset: string): boolean;
  /** `ChannelSendString` as a task. `GetResultBool()` of the task gives the result. */
  ChannelSendStringAsync(channel: number, text: string, charset: string): Task;
  /** Whether there is still a connection. */
  CheckConnection(): boolean;
  /** Forgets the modes of `SetTtyMode`. */
  ClearTtyModes(): void;
  /** Connects to a server. Log in next. */
  Connect(host: string, port: number): boolean;
  /** `Connect` as a task. `GetResultBool()` of the task gives the result. */
  ConnectAsync(host: string, port: number): Task;
  /** Connects to a server through another one. */
  ConnectThroughSsh(ssh: Ssh, host: string, port: number): boolean;
  /** `ConnectThroughSsh` as a task. `GetResultBool()` of the task gives the result. */
  ConnectThroughSshAsync(ssh: Ssh, host: string, port: number): Task;
  /** Answers a question of the server, and gives the next one. */
  ContinueKeyboardAuth(response: string): string | null;
  /** `ContinueKeyboardAuth` as a task. `GetResultString()` of the task gives the result. */
  ContinueKeyboardAuthAsync(response: string): Task;
  /** Closes the connection, also for those who run through it. */
  Disconnect(): void;
  /** The status with which the command has ended. */
  GetChannelExitStatus(channel: number): number;
  /** The number of a channel by its index in the list; -1 when there is none. */
  GetChannelNumber(index: number): number;
  /** The type of a channel by its index in the list. */
  GetChannelType(index: number): string | null;
  /** Takes the bytes that were read. */
  GetReceivedData(channel: number): Buffer;
  /** Takes at most so many of the bytes that were read. */
  GetReceivedDataN(channel: number, maxBytes: number): Buffer;
  /** How many bytes were read and not taken. */
  GetReceivedNumBytes(channel: number): number;
  /** Takes what the command has printed as errors, if `StderrToStdout` is off. */
  GetReceivedStderr(channel: number): Buffer;
  /** The same as `GetReceivedStderr`, as text. */
  GetReceivedStderrText(channel: number, charset: string): string | null;
  /** Takes the text that was read, in the given charset. */
  GetReceivedText(channel: number, charset: string): string | null;
  /** Takes the text up to and with `last`. It is empty while that has not come. */
  GetReceivedTextS(channel: number, last: string, charset: string): string | null;
  /** Opens a channel of another type and gives its number, or -1. */
  OpenCustomChannel(type: string): number;
  /** `OpenCustomChannel` as a task. `GetResultInt()` of the task gives the result. */
  OpenCustomChannelAsync(type: string): Task;
  /** Opens a channel to a host that the server connects to, and gives its number, or -1. */
  OpenDirectTcpIpChannel(host: string, port: number): number;
  /** `OpenDirectTcpIpChannel` as a task. `GetResultInt()` of the task gives the result. */
  OpenDirectTcpIpChannelAsync(host: string, port: number): Task;
  /** Opens a channel for a command or a shell and gives its number, or -1. */
  OpenSessionChannel(): number;
  /** `OpenSessionChannel` as a task. `GetResultInt()` of the task gives the result. */
  OpenSessionChannelAsync(): Task;
  /** The text that was read, without taking it. */
  PeekReceivedText(channel: number, charset: string): string | null;
  /** The channel of a `QuickCmdSend` command that has ended; -1: none within that time; -2: failure. */
  QuickCmdCheck(maxWaitMs: number): number;
  /** `QuickCmdCheck` as a task. `GetResultInt()` of the task gives the result. */
  QuickCmdCheckAsync(maxWaitMs: number): Task;
  /** Starts a command and gives its channel, or -1. Many can run at once: see `QuickCmdCheck`. */
  QuickCmdSend(command: string): number;
  /** `QuickCmdSend` as a task. `GetResultInt()` of the task gives the result. */
  QuickCmdSendAsync(command: string): Task;
  /** Runs a command and gives what it prints. */
  QuickCommand(command: string, charset: string): string | null;
  /** `QuickCommand` as a task. `GetResultString()` of the task gives the result. */
  QuickCommandAsync(command: string, charset: string): Task;
  /** Starts a shell and gives its channel, or -1. */
  QuickShell(): number;
  /** `QuickShell` as a task. `GetResultInt()` of the task gives the result. */
  QuickShellAsync(): Task;
  /** Makes new keys for the connection. */
  ReKey(): boolean;
  /** `ReKey` as a task. `GetResultBool()` of the task gives the result. */
  ReKeyAsync(): Task;
  /** Sends a packet without meaning, so that the connection stays open. */
  SendIgnore(): boolean;
  /** `SendIgnore` as a task. `GetResultBool()` of the task gives the result. */
  SendIgnoreAsync(): Task;
  /** Starts a command on a channel. */
  SendReqExec(channel: number, command: string): boolean;
  /** `SendReqExec` as a task. `GetResultBool()` of the task gives the result. */
  SendReqExecAsync(channel: number, command: string): Task;
  /** Asks for a terminal, such as `xterm`, before a shell or command starts. */
  SendReqPty(channel: number, type: string, cols: number, rows: number, pixelWidth: number, pixelHeight: number): boolean;
  /** `SendReqPty` as a task. `GetResultBool()` of the task gives the result. */
  SendReqPtyAsync(channel: number, type: string, cols: number, rows: number, pixelWidth: number, pixelHeight: number): Task;
  /** Sets a variable for the command. Servers allow only a few. */
  SendReqSetEnv(channel: number, name: string, value: string): boolean;
  /** `SendReqSetEnv` as a task. `GetResultBool()` of the task gives the result. */
  SendReqSetEnvAsync(channel: number, name: string, value: string): Task;
  /** Starts a shell on a channel. */
  SendReqShell(channel: number): boolean;
  /** `SendReqShell` as a task. `GetResultBool()` of the task gives the result. */
  SendReqShellAsync(channel: number): Task;
  /** Sends a signal, such as `TERM`, to the command. */
  SendReqSignal(channel: number, name: string): boolean;
  /** `SendReqSignal` as a task. `GetResultBool()` of the task gives the result. */
  SendReqSignalAsync(channel: number, name: string): Task;
  /** Starts a service of the server, such as `sftp`. */
  SendReqSubsystem(channel: number, name: string): boolean;
  /** `SendReqSubsystem` as a task. `GetResultBool()` of the task gives the result. */
  SendReqSubsystemAsync(channel: number, name: string): Task;
  /** Tells the terminal its new size. */
  SendReqWindowChange(channel: number, cols: number, rows: number, pixelWidth: number, pixelHeight: number): boolean;
  /** `SendReqWindowChange` as a task. `GetResultBool()` of the task gives the result. */
  SendReqWindowChangeAsync(channel: number, cols: number, rows: number, pixelWidth: number, pixelHeight: number): Task;
  /** Asks for X11. Nothing here can show windows. */
  SendReqX11Forwarding(channel: number, single: boolean, protocol: string, cookie: string, screen: number): boolean;
  /** `SendReqX11Forwarding` as a task. `GetResultBool()` of the task gives the result. */
  SendReqX11ForwardingAsync(channel: number, single: boolean, protocol: string, cookie: string, screen: number): Task;
  /** Always false: only servers send this. */
  SendReqXonXoff(channel: number, clientCanDo: boolean): boolean;
  /** `SendReqXonXoff` as a task. `GetResultBool()` of the task gives the result. */
  SendReqXonXoffAsync(channel: number, clientCanDo: boolean): Task;
  /** A mode, such as `ECHO`, for the terminals of `SendReqPty`. */
  SetTtyMode(name: string, value: number): boolean;
  /** Begins a login with questions, and gives the first ones as XML; `<userauth result="success"/>`: logged in. */
  StartKeyboardAuth(login: string): string | null;
  /** `StartKeyboardAuth` as a task. `GetResultString()` of the task gives the result. */
  StartKeyboardAuthAsync(login: string): Task;
  /** The number of a channel that has news; -1: none within that time; -2: failure. */
  WaitForChannelMessage(maxWaitMs: number): number;
  /** `WaitForChannelMessage` as a task. `GetResultInt()` of the task gives the result. */
  WaitForChannelMessageAsync(maxWaitMs: number): Task;
}

/** A key for SSH logins, in the forms of OpenSSH, PuTTY and RFC 4716. */
export class SshKey extends LoggingObject {
  /** The comment of the key. */
  Comment: string;
  /** Whether it is a DSA key. */
  readonly IsDsaKey: boolean;
  /** Whether it is a private key. */
  readonly IsPrivateKey: boolean;
  /** Whether it is an RSA key. */
  readonly IsRsaKey: boolean;
  /** The password of private keys that are read or written. Set it before. */
  Password: string;
  /** Reads a private key, from a text or a path. */
  FromOpenSshPrivateKey(text: string): boolean;
  /** Reads a public key, such as a line of `authorized_keys`. */
  FromOpenSshPublicKey(line: string): boolean;
  /** Reads a private key of PuTTY, from a text or a path. */
  FromPuttyPrivateKey(text: string): boolean;
  /** Reads a public key in the form of RFC 4716. */
  FromRfc4716PublicKey(text: string): boolean;
  /** Reads a key from XML. */
  FromXml(text: string): boolean;
  /** Makes a new DSA key. */
  GenerateDsaKey(bits: number): boolean;
  /** Makes a new RSA key, of 2048 bits or more. The exponent is always 65537. */
  GenerateRsaKey(bits: number, exponent: number): boolean;
  /** The fingerprint of the key. */
  GenFingerprint(): string | null;
  /** The text of any file. */
  LoadText(path: string): string | null;
  /** Writes a text to a file. If it is a private key, only you can read the file. */
  SaveText(text: string, path: string): boolean;
  /** The private key for OpenSSH, encrypted with `Password` if you like. */
  ToOpenSshPrivateKey(encrypt: boolean): string | null;
  /** The public key as a line for `authorized_keys`. */
  ToOpenSshPublicKey(): string | null;
  /** The private key for PuTTY, encrypted with `Password` if you like. */
  ToPuttyPrivateKey(encrypt: boolean): string | null;
  /** The public key in the form of RFC 4716. */
  ToRfc4716PublicKey(): string | null;
  /** The key as XML. */
  ToXml(): string | null;
}

/**
 * Listens on a port of this machine and takes clients through an SSH server to another host, or anywhere as a SOCKS
 * proxy.
 */
export class SshTunnel extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /** What happened on the port, if `KeepAcceptLog` is on. */
  AcceptLog: string;
  /** A file for the same. */
  AcceptLogPath: string;
  /** Milliseconds to wait for a connection, 30000 at first. */
  ConnectTimeoutMs: number;
  /** The host that all clients get to. */
  DestHostname: string;
  /** The port that all clients get to. */
  DestPort: number;
  /**
   * Serves as a SOCKS proxy: clients say where they want to go. Set `InboundSocksUsername`, or it serves anybody
   * who reaches it.
   */
  DynamicPortForwarding: boolean;
  /** The fingerprint of the server's key. Compare it before you log in: nobody else does. */
  readonly HostKeyFingerprint: string;
  /** How to log in to the HTTP proxy: `basic`, `digest`, `ntlm` or `negotiate`. */
  HttpProxyAuthMethod: string;
  /** The Windows domain of the proxy login, for NTLM. */
  HttpProxyDomain: string;
  /** The HTTP proxy to connect through; empty: none. */
  HttpProxyHostname: string;
  /** The password for the HTTP proxy. */
  HttpProxyPassword: string;
  /** The port of the HTTP proxy, 80 at first. */
  HttpProxyPort: number;
  /** The login for the HTTP proxy. */
  HttpProxyUsername: string;
  /** Milliseconds without a byte in any direction after which a client is dropped; 0: hours. */
  IdleTimeoutMs: number;
  /** The password that SOCKS clients must give. */
  InboundSocksPassword: string;
  /** The login that SOCKS clients must give; empty: none. */
  InboundSocksUsername: string;
  /** Whether clients are accepted. */
  readonly IsAccepting: boolean;
  /** Keeps what happens on the port in `AcceptLog`. */
  KeepAcceptLog: boolean;
  /** Keeps what happens in the tunnel in `TunnelLog`. */
  KeepTunnelLog: boolean;
  /** The address to listen at, such as `127.0.0.1`; empty: all addresses of the machine. */
  ListenBindIpAddress: string;
  /** The port on which clients are accepted. */
  readonly ListenPort: number;
  /** It is only stored. */
  OutboundBindIpAddress: string;
  /** It is only stored. */
  OutboundBindPort: number;
  /** Takes an IPv6 address where a name has both kinds. */
  PreferIpv6: boolean;
  /** The SOCKS proxy to connect through. It is used when `SocksVersion` is set. */
  SocksHostname: string;
  /** The password for the SOCKS proxy, which only version 5 takes. */
  SocksPassword: string;
  /** The port of the SOCKS proxy, 1080 at first. */
  SocksPort: number;
  /** The login for the SOCKS proxy; empty: none. */
  SocksUsername: string;
  /** 4 or 5; 0: no SOCKS proxy. */
  SocksVersion: number;
  /** The size of the system's receive buffer in bytes. Better leave it to the system, unless you have measured. */
  SoRcvBuf: number;
  /** The size of the system's send buffer in bytes. Better leave it to the system, unless you have measured. */
  SoSndBuf: number;
  /** Sends small pieces at once instead of gathering them for a moment. */
  TcpNoDelay: boolean;
  /** What happened in the tunnel, if `KeepTunnelLog` is on. */
  TunnelLog: string;
  /** A file for the same. */
  TunnelLogPath: string;
  /** Keywords that change rare details of this object; empty at first. */
  UncommonOptions: string;
  /** Logs in with a key. */
  AuthenticatePk(login: string, key: SshKey): boolean;
  /** `AuthenticatePk` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticatePkAsync(login: string, key: SshKey): Task;
  /** Logs in with a password. */
  AuthenticatePw(login: string, password: string): boolean;
  /** `AuthenticatePw` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticatePwAsync(login: string, password: string): Task;
  /** Logs in to servers that want both a password and a key. */
  AuthenticatePwPk(login: string, password: string, key: SshKey): boolean;
  /** `AuthenticatePwPk` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticatePwPkAsync(login: string, password: string, key: SshKey): Task;
  /** Logs in with `SecureString` objects. */
  AuthenticateSecPw(login: SecureString, password: SecureString): boolean;
  /** `AuthenticateSecPw` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticateSecPwAsync(login: SecureString, password: SecureString): Task;
  /** Logs in with a password and a key, from `SecureString` objects. */
  AuthenticateSecPwPk(login: SecureString, password: SecureString, key: SshKey): boolean;
  /** `AuthenticateSecPwPk` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticateSecPwPkAsync(login: SecureString, password: SecureString, key: SshKey): Task;
  /** Listens on a port, in the background; 0: any that is free, see `ListenPort`. */
  BeginAccepting(port: number): boolean;
  /** `BeginAccepting` as a task. `GetResultBool()` of the task gives the result. */
  BeginAcceptingAsync(port: number): Task;
  /** Ends all of it, and waits for that if you like. */
  CloseTunnel(wait: boolean): boolean;
  /** Connects to a server. Log in next. */
  Connect(host: string, port: number): boolean;
  /** `Connect` as a task. `GetResultBool()` of the task gives the result. */
  ConnectAsync(host: string, port: number): Task;
  /** Connects to a server through another one. */
  ConnectThroughSsh(ssh: Ssh, host: string, port: number): boolean;
  /** `ConnectThroughSsh` as a task. `GetResultBool()` of the task gives the result. */
  ConnectThroughSshAsync(ssh: Ssh, host: string, port: number): Task;
  /** Closes the connections of all clients. */
  DisconnectAllClients(wait: boolean): boolean;
  /** Clients and bytes, as XML. */
  GetCurrentState(): string | null;
  /** Whether the SSH connection is there. */
  IsSshConnected(): boolean;
  /** Accepts no more clients. Those that are there stay. */
  StopAccepting(wait: boolean): boolean;
}

export class Stream extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  readonly CanRead: boolean;
  readonly CanWrite: boolean;
  readonly DataAvailable: boolean;
  DefaultChunkSize: number;
  readonly EndOfStream: boolean;
  readonly IsWriteClosed: boolean;
  Length: number;
  Length32: number;
  readonly NumReceived: number;
  readonly NumSent: number;
  readonly ReadFailReason: number;
  ReadTimeoutMs: number;
  SinkFile: string;
  SourceFile: string;
  SourceFilePart: number;
  SourceFilePartSize: number;
  StringBom: boolean;
  StringCharset: string;
  readonly WriteFailReason: number;
  WriteTimeoutMs: number;
  ReadBd(out: BinData): boolean;
  /** `ReadBd` as a task. `GetResultBool()` of the task gives the result. */
  ReadBdAsync(out: BinData): Task;
  ReadBytes(): Buffer;
  /** `ReadBytes` as a task. `GetResultBytes()` of the task gives the result. */
  ReadBytesAsync(): Task;
  ReadBytesENC(encoding: string): string | null;
  /** `ReadBytesENC` as a task. `GetResultString()` of the task gives the result. */
  ReadBytesENCAsync(encoding: string): Task;
  ReadNBytes(n: number): Buffer;
  /** `ReadNBytes` as a task. `GetResultBytes()` of the task gives the result. */
  ReadNBytesAsync(n: number): Task;
  ReadNBytesENC(n: number, encoding: string): string | null;
  /** `ReadNBytesENC` as a task. `GetResultString()` of the task gives the result. */
  ReadNBytesENCAsync(n: number, encoding: string): Task;
  ReadSb(out: StringBuilder): boolean;
  /** `ReadSb` as a task. `GetResultBool()` of the task gives the result. */
  ReadSbAsync(out: StringBuilder): Task;
  ReadString(): string | null;
  /** `ReadString` as a task. `GetResultString()` of the task gives the result. */
  ReadStringAsync(): Task;
  ReadToCRLF(): string | null;
  /** `ReadToCRLF` as a task. `GetResultString()` of the task gives the result. */
  ReadToCRLFAsync(): Task;
  ReadUntilMatch(match: string): string | null;
  /** `ReadUntilMatch` as a task. `GetResultString()` of the task gives the result. */
  ReadUntilMatchAsync(match: string): Task;
  Reset(): void;
  RunStream(): boolean;
  /** `RunStream` as a task. `GetResultBool()` of the task gives the result. */
  RunStreamAsync(): Task;
  SetSinkStream(reader: Stream): boolean;
  SetSourceBytes(bytes: ArrayBufferView): boolean;
  SetSourceStream(writer: Stream): boolean;
  SetSourceString(text: string, charset: string): boolean;
  WriteBd(bytes: BinData): boolean;
  /** `WriteBd` as a task. `GetResultBool()` of the task gives the result. */
  WriteBdAsync(bytes: BinData): Task;
  WriteByte(value: number): boolean;
  /** `WriteByte` as a task. `GetResultBool()` of the task gives the result. */
  WriteByteAsync(value: number): Task;
  WriteBytes(bytes: ArrayBufferView): boolean;
  /** `WriteBytes` as a task. `GetResultBool()` of the task gives the result. */
  WriteBytesAsync(bytes: ArrayBufferView): Task;
  WriteBytesENC(encoded: string, encoding: string): boolean;
  /** `WriteBytesENC` as a task. `GetResultBool()` of the task gives the result. */
  WriteBytesENCAsync(encoded: string, encoding: string): Task;
  WriteClose(): boolean;
  WriteSb(text: StringBuilder): boolean;
  /** `WriteSb` as a task. `GetResultBool()` of the task gives the result. */
  WriteSbAsync(text: StringBuilder): Task;
  WriteString(text: string): boolean;
  /** `WriteString` as a task. `GetResultBool()` of the task gives the result. */
  WriteStringAsync(text: string): Task;
}

export class StringArray extends LoggingObject {
  readonly Count: number;
  Crlf: boolean;
  readonly Length: number;
  Trim: boolean;
  Unique: boolean;
  Append(text: string): boolean;
  AppendSerialized(encoded: string): boolean;
  Clear(): void;
  Contains(text: string): boolean;
  Find(text: string, firstIndex: number): number;
  FindFirstMatch(pattern: string, firstIndex: number): number;
  GetString(index: number): string | null;
  GetStringLen(index: number): number;
  InsertAt(index: number, text: string): void;
  LastString(): string | null;
  LoadFromFile(path: string): boolean;
  LoadFromFile2(path: string, charset: string): boolean;
  LoadFromText(text: string): void;
  /** Takes over the object that a finished task has made; `LastMethodSuccess` stays false. */
  LoadTaskResult(task: Task): void;
  Pop(): string | null;
  Prepend(text: string): void;
  Remove(text: string): void;
  RemoveAt(index: number): boolean;
  ReplaceAt(index: number, text: string): void;
  SaveNthToFile(index: number, path: string): boolean;
  SaveToFile(path: string): boolean;
  SaveToFile2(path: string, charset: string): boolean;
  SaveToText(): string | null;
  Serialize(): string | null;
  Sort(ascending: boolean): void;
  SplitAndAppend(text: string, boundary: string): void;
  Subtract(other: StringArray): void;
  Union(other: StringArray): void;
}

export class StringBuilder extends TolvaneObject {
  IntValue: number;
  readonly IsBase64: boolean;
  readonly Length: number;
  Append(value: string): boolean;
  AppendBd(bytes: BinData, charset: string, offset: number, numBytes: number): boolean;
  AppendEncoded(bytes: ArrayBufferView, encoding: string): boolean;
  AppendInt(value: number): boolean;
  AppendInt64(value: number): boolean;
  AppendLine(value: string, crlf: boolean): boolean;
  AppendSb(other: StringBuilder): boolean;
  Clear(): void;
  Contains(part: string, caseSensitive: boolean): boolean;
  ContainsWord(word: string, caseSensitive: boolean): boolean;
  ContentsEqual(text: string, caseSensitive: boolean): boolean;
  ContentsEqualSb(other: StringBuilder, caseSensitive: boolean): boolean;
  Decode(encoding: string, charset: string): boolean;
  Encode(encoding: string, charset: string): boolean;
  EndsWith(part: string, caseSensitive: boolean): boolean;
  EntityDecode(): boolean;
  GetAfterBetween(searchAfter: string, beginMark: string, endMark: string): string | null;
  GetAfterFinal(marker: string, remove: boolean): string | null;
  GetAsString(): string | null;
  GetBefore(marker: string, remove: boolean): string | null;
  GetBetween(beginMark: string, endMark: string): string | null;
  GetDecoded(encoding: string): Buffer;
  GetEncoded(encoding: string, charset: string): string | null;
  GetNth(index: number, delimiter: string, exceptDoubleQuoted: boolean, exceptEscaped: boolean): string | null;
  LastNLines(numLines: number, crlf: boolean): string | null;
  LoadFile(path: string, charset: string): boolean;
  Prepend(value: string): boolean;
  PunyDecode(): boolean;
  PunyEncode(): boolean;
  RemoveAfterFinal(marker: string): boolean;
  RemoveBefore(marker: string): boolean;
  Replace(value: string, replacement: string): number;
  ReplaceAfterFinal(marker: string, replacement: string): boolean;
  ReplaceAllBetween(beginMark: string, endMark: string, replacement: string, replaceMarks: boolean): boolean;
  ReplaceBetween(beginMark: string, endMark: string, value: string, replacement: string): number;
  ReplaceFirst(value: string, replacement: string): boolean;
  ReplaceI(value: string, replacement: number): number;
  ReplaceWord(word: string, replacement: string): number;
  SecureClear(): void;
  SetNth(index: number, value: string, delimiter: string, exceptDoubleQuoted: boolean, exceptEscaped: boolean): boolean;
  SetString(value: string): boolean;
  StartsWith(part: string, caseSensitive: boolean): boolean;
  ToCRLF(): boolean;
  ToLF(): boolean;
  ToLowercase(): boolean;
  ToUppercase(): boolean;
  Trim(): boolean;
  TrimInsideSpaces(): boolean;
  WriteFile(path: string, charset: string, emitBom: boolean): boolean;
  WriteFileIfModified(path: string, charset: string, emitBom: boolean): boolean;
}

export class StringTable extends LoggingObject {
  readonly Count: number;
  Append(value: string): boolean;
  AppendFromFile(maxLineLen: number, charset: string, path: string): boolean;
  AppendFromSb(text: StringBuilder): boolean;
  Clear(): void;
  FindSubstring(startIndex: number, text: string, caseSensitive: boolean): number;
  IntAt(index: number): number;
  SaveToFile(charset: string, crlf: boolean, path: string): boolean;
  SplitAndAppend(text: string, delimiter: string, exceptDoubleQuoted: boolean, exceptEscaped: boolean): boolean;
  StringAt(index: number): string | null;
}

export class Tar extends ReportingObject {
  CaptureXmlListing: boolean;
  Charset: string;
  DirMode: number;
  DirPrefix: string;
  FileMode: number;
  GroupId: number;
  GroupName: string;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  MatchCaseSensitive: boolean;
  MustMatch: string;
  MustNotMatch: string;
  NoAbsolutePaths: boolean;
  readonly NumDirRoots: number;
  /** What `PercentDone` counts to: 100, or up to 100000 for finer steps. */
  PercentDoneScale: number;
  ScriptFileMode: number;
  SuppressOutput: boolean;
  UntarCaseSensitive: boolean;
  UntarDebugLog: boolean;
  UntarDiscardPaths: boolean;
  UntarFromDir: string;
  UntarMaxCount: number;
  UserId: number;
  UserName: string;
  WriteFormat: string;
  XmlListing: string;
  AddDirRoot(path: string): boolean;
  AddDirRoot2(prefix: string, path: string): boolean;
  AddFile(path: string): boolean;
  AddFile2(path: string, pathInTar: string): boolean;
  CreateDeb(controlPath: string, dataPath: string, packagePath: string): boolean;
  GetDirRoot(index: number): string | null;
  ListXml(path: string): string | null;
  /** `ListXml` as a task. `GetResultString()` of the task gives the result. */
  ListXmlAsync(path: string): Task;
  Untar(path: string): number;
  /** `Untar` as a task. `GetResultInt()` of the task gives the result. */
  UntarAsync(path: string): Task;
  UntarBz2(path: string): boolean;
  /** `UntarBz2` as a task. `GetResultBool()` of the task gives the result. */
  UntarBz2Async(path: string): Task;
  UntarFirstMatchingToMemory(archive: ArrayBufferView, pattern: string): Buffer;
  UntarFromMemory(archive: ArrayBufferView): number;
  /** `UntarFromMemory` as a task. `GetResultInt()` of the task gives the result. */
  UntarFromMemoryAsync(archive: ArrayBufferView): Task;
  UntarGz(path: string): boolean;
  /** `UntarGz` as a task. `GetResultBool()` of the task gives the result. */
  UntarGzAsync(path: string): Task;
  UntarZ(path: string): boolean;
  /** `UntarZ` as a task. `GetResultBool()` of the task gives the result. */
  UntarZAsync(path: string): Task;
  VerifyTar(path: string): boolean;
  /** `VerifyTar` as a task. `GetResultBool()` of the task gives the result. */
  VerifyTarAsync(path: string): Task;
  WriteTar(path: string): boolean;
  /** `WriteTar` as a task. `GetResultBool()` of the task gives the result. */
  WriteTarAsync(path: string): Task;
  WriteTarBz2(path: string): boolean;
  /** `WriteTarBz2` as a task. `GetResultBool()` of the task gives the result. */
  WriteTarBz2Async(path: string): Task;
  WriteTarGz(path: string): boolean;
  /** `WriteTarGz` as a task. `GetResultBool()` of the task gives the result. */
  WriteTarGzAsync(path: string): Task;
}

export class Task extends LoggingObject {
  readonly Finished: boolean;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  readonly Inert: boolean;
  KeepProgressLog: boolean;
  readonly Live: boolean;
  readonly PercentDone: number;
  readonly ProgressLogSize: number;
  readonly ResultErrorText: string;
  readonly ResultType: string;
  readonly Status: string;
  readonly StatusInt: number;
  readonly TaskId: number;
  readonly TaskSuccess: boolean;
  UserData: string;
  Cancel(): boolean;
  ClearProgressLog(): void;
  CopyResultBytes(): Buffer;
  GetResultBool(): boolean;
  GetResultBytes(): Buffer;
  GetResultInt(): number;
  GetResultString(): string | null;
  ProgressInfoName(index: number): string | null;
  ProgressInfoValue(index: number): string | null;
  RemoveProgressInfo(index: number): void;
  /** Makes the call on another thread and then calls back; without a function it makes the call at once and waits. */
  Run(callback?: (task: Task) => void): boolean;
  /** Waits that many milliseconds and blocks the script meanwhile. */
  SleepMs(ms: number): void;
}

export class TaskChain extends LoggingObject {
  readonly Finished: boolean;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  readonly Inert: boolean;
  readonly Live: boolean;
  readonly NumTasks: number;
  readonly Status: string;
  readonly StatusInt: number;
  StopOnFailedTask: boolean;
  Append(task: Task): boolean;
  Cancel(): boolean;
  GetTask(index: number): Task | null;
  /** Makes the call on another thread and then calls back; without a function it makes the call at once and waits. */
  Run(callback?: (task: TaskChain) => void): boolean;
  /** Waits that many milliseconds and blocks the script meanwhile. */
  SleepMs(ms: number): void;
}

export class TrustedRoots extends ReportingObject {
  readonly NumCerts: number;
  TrustSystemCaRoots: boolean;
  Activate(): boolean;
  AddCert(cert: Cert): boolean;
  AddJavaKeyStore(store: JavaKeyStore): boolean;
  /** `AddJavaKeyStore` as a task. `GetResultBool()` of the task gives the result. */
  AddJavaKeyStoreAsync(store: JavaKeyStore): Task;
  Deactivate(): boolean;
  GetCert(index: number): Cert | null;
  LoadCaCertsPem(path: string): boolean;
  /** `LoadCaCertsPem` as a task. `GetResultBool()` of the task gives the result. */
  LoadCaCertsPemAsync(path: string): Task;
}

export class UnixCompress extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  CompressFile(inPath: string, outPath: string): boolean;
  /** `CompressFile` as a task. `GetResultBool()` of the task gives the result. */
  CompressFileAsync(inPath: string, outPath: string): Task;
  CompressFileToMem(inPath: string): Buffer;
  /** `CompressFileToMem` as a task. `GetResultBytes()` of the task gives the result. */
  CompressFileToMemAsync(inPath: string): Task;
  CompressMemory(in_: ArrayBufferView): Buffer;
  CompressMemToFile(in_: ArrayBufferView, outPath: string): boolean;
  CompressString(text: string, charset: string): Buffer;
  CompressStringToFile(text: string, charset: string, outPath: string): boolean;
  UncompressFile(inPath: string, outPath: string): boolean;
  /** `UncompressFile` as a task. `GetResultBool()` of the task gives the result. */
  UncompressFileAsync(inPath: string, outPath: string): Task;
  UncompressFileToMem(inPath: string): Buffer;
  /** `UncompressFileToMem` as a task. `GetResultBytes()` of the task gives the result. */
  UncompressFileToMemAsync(inPath: string): Task;
  UncompressFileToString(inPath: string, charset: string): string | null;
  /** `UncompressFileToString` as a task. `GetResultString()` of the task gives the result. */
  UncompressFileToStringAsync(inPath: string, charset: string): Task;
  UncompressMemory(in_: ArrayBufferView): Buffer;
  UncompressMemToFile(in_: ArrayBufferView, outPath: string): boolean;
  UncompressString(in_: ArrayBufferView, charset: string): string | null;
  UnTarZ(path: string, directory: string, noAbsolute: boolean): boolean;
  /** `UnTarZ` as a task. `GetResultBool()` of the task gives the result. */
  UnTarZAsync(path: string, directory: string, noAbsolute: boolean): Task;
}

/** Posts parameters and files to a web server, as a browser's form does, while you wait or in the background. */
export class Upload extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /** The most bytes to send in a second; 0: no limit. */
  BandwidthThrottleUp: number;
  /** The size of the pieces that are sent at once, in bytes. */
  ChunkSize: number;
  /** The address of this machine to connect from, if it has several; empty: any. */
  ClientIpAddress: string;
  /** Asks the server whether it wants the upload before the body is sent. */
  Expect100Continue: boolean;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** The host to upload to. */
  Hostname: string;
  /** Milliseconds without progress after which the upload gives up. */
  IdleTimeoutMs: number;
  /** The login for the server. */
  Login: string;
  /** How many bytes of the upload were sent. */
  readonly NumBytesSent: number;
  /** The password for the server. */
  Password: string;
  /** The path on the server. */
  Path: string;
  /** What `PercentDone` counts to: 100, or up to 100000 for finer steps. */
  PercentDoneScale: number;
  /** How much of the upload was sent, from 0 to 100. */
  readonly PercentUploaded: number;
  /** The port of the server. */
  Port: number;
  /** Takes an IPv6 address where a name has both kinds. */
  PreferIpv6: boolean;
  /** The HTTP proxy's host name; empty: none. */
  ProxyDomain: string;
  /** The login for the HTTP proxy. */
  ProxyLogin: string;
  /** The password for the HTTP proxy. */
  ProxyPassword: string;
  /** The port of the HTTP proxy. */
  ProxyPort: number;
  /** The body of the answer. */
  readonly ResponseBody: Buffer;
  /** The header of the answer. */
  readonly ResponseHeader: string;
  /** The status of the answer, such as 200. */
  readonly ResponseStatus: number;
  /** Uses TLS. */
  Ssl: boolean;
  /**
   * Names of the cipher suites to offer, with commas between; `best-practices` leaves out the weak ones. Empty:
   * all.
   */
  SslAllowedCiphers: string;
  /** The versions of TLS to use, such as `TLS 1.2 or higher` or `TLS 1.1`; what is unknown means `default`. */
  SslProtocol: string;
  /**
   * The public keys that the server may have: hash, encoding and fingerprints, such as `sha256, base64, K87o...`.
   * Empty: any.
   */
  TlsPinSet: string;
  /** The bytes of the whole upload, header and body. */
  readonly TotalUploadSize: number;
  /** Whether the upload still runs. */
  readonly UploadInProgress: boolean;
  /** Whether the last upload arrived. */
  readonly UploadSuccess: boolean;
  /** Ends an upload that runs in the background. */
  AbortUpload(): void;
  /** Sets a header field; an empty value removes it. */
  AddCustomHeader(name: string, value: string): void;
  /** Adds a file under the name of a form field. It is opened when it is sent. */
  AddFileReference(name: string, path: string): void;
  /** Adds a form field. */
  AddParam(name: string, value: string): void;
  /** Starts the upload in the background: `UploadInProgress` tells until when, `UploadSuccess` how it ended. */
  BeginUpload(): boolean;
  /** Uploads and waits for the answer. */
  BlockingUpload(): boolean;
  /** `BlockingUpload` as a task. `GetResultBool()` of the task gives the result. */
  BlockingUploadAsync(): Task;
  /** Removes the files. */
  ClearFileReferences(): void;
  /** Removes the form fields. */
  ClearParams(): void;
  /** Waits that many milliseconds and blocks the script meanwhile. */
  SleepMs(ms: number): void;
  /** The whole request as it would be sent. */
  UploadToMemory(): Buffer;
}

/** Takes a URL apart. The texts are shown as they stand in the URL: nothing is percent-decoded. */
export class Url extends TolvaneObject {
  /** What follows `#`. */
  readonly Frag: string;
  /** The host, without the port. */
  readonly Host: string;
  /** `dns`, `ipv4` or `ipv6`. */
  readonly HostType: string;
  /** The login in the URL, if one stands there with its ":". */
  readonly Login: string;
  /** The password in the URL. */
  readonly Password: string;
  /** The path, without the query. */
  readonly Path: string;
  /** The path with the query. */
  readonly PathWithQueryParams: string;
  /** The port, also when only the scheme tells it. */
  readonly Port: number;
  /** What follows `?`, without the fragment. */
  readonly Query: string;
  /** Whether the URL means TLS, as `https` does. */
  readonly Ssl: boolean;
  /** Takes a URL apart. */
  ParseUrl(url: string): boolean;
}

/**
 * The client's side of a WebSocket. A `Rest` object connects and makes the request that opens it: `UseConnection`,
 * `AddClientHeaders`, the request, then `ValidateServerHandshake`.
 */
export class WebSocket extends ReportingObject {
  /** Answers the peer's goodbye by itself, as at first. */
  CloseAutoRespond: boolean;
  /** The reason that the peer has given with its goodbye. */
  readonly CloseReason: string;
  /** Whether the peer has said that the WebSocket ends. */
  readonly CloseReceived: boolean;
  /** The status that the peer has given with its goodbye, such as 1000; 0: none. */
  readonly CloseStatusCode: number;
  /** Whether the last frame ends a message. */
  readonly FinalFrame: boolean;
  /** How many bytes `GetFrameData` would give. */
  readonly FrameDataLen: number;
  /** The kind of the last frame in words, such as `Text` or `Close`. */
  readonly FrameOpcode: string;
  /** The kind of the last frame: 0 continuation, 1 text, 2 binary, 8 close, 9 ping, 10 pong. */
  readonly FrameOpcodeInt: number;
  /** Milliseconds without a byte after which a call gives up, 30000 at first; 0: it waits for hours. */
  IdleTimeoutMs: number;
  /** Whether there is a connection. */
  readonly IsConnected: boolean;
  /** Whether a ping waits for your `SendPong`. */
  readonly NeedSendPong: boolean;
  /** Answers pings by itself, as at first. It does so only while you read. */
  PingAutoRespond: boolean;
  /** Passes over pongs, as at first. */
  PongAutoConsume: boolean;
  /** Whether the last read has passed over a pong. */
  readonly PongConsumed: boolean;
  /**
   * Why the last read failed: 1 time-out (read again, nothing is lost), 2 aborted, 3 closed, 4 invalid frame, 99
   * another reason; 0: it did not.
   */
  readonly ReadFrameFailReason: number;
  /** Adds the header fields that open a WebSocket to the `Rest` object. */
  AddClientHeaders(): boolean;
  /** Closes the connection without a word to the peer. `SendClose` says goodbye. */
  CloseConnection(): boolean;
  /** The text that the frames have brought since the last such call. */
  GetFrameData(): string | null;
  /** Appends the bytes that the frames have brought to a `BinData`. */
  GetFrameDataBd(out: BinData): boolean;
  /** Appends the text that the frames have brought to a `StringBuilder`. */
  GetFrameDataSb(out: StringBuilder): boolean;
  /** Whether there is something to read. It does not wait. */
  PollDataAvailable(): boolean;
  /** Waits for a frame. Call it until `FinalFrame` is true, then `GetFrameData`. */
  ReadFrame(): boolean;
  /** `ReadFrame` as a task. `GetResultBool()` of the task gives the result. */
  ReadFrameAsync(): Task;
  /** Says that the WebSocket ends, with a status such as 1000 and a reason, or without. */
  SendClose(includeStatus: boolean, statusCode: number, reason: string): boolean;
  /** `SendClose` as a task. `GetResultBool()` of the task gives the result. */
  SendCloseAsync(includeStatus: boolean, statusCode: number, reason: string): Task;
  /** Sends text. `isFinal` false: the message goes on in the next frame. */
  SendFrame(text: string, isFinal: boolean): boolean;
  /** `SendFrame` as a task. `GetResultBool()` of the task gives the result. */
  SendFrameAsync(text: string, isFinal: boolean): Task;
  /** Sends the bytes of a `BinData`. `isFinal` false: the message goes on in the next frame. */
  SendFrameBd(bytes: BinData, isFinal: boolean): boolean;
  /** `SendFrameBd` as a task. `GetResultBool()` of the task gives the result. */
  SendFrameBdAsync(bytes: BinData, isFinal: boolean): Task;
  /** Sends the text of a `StringBuilder`. `isFinal` false: the message goes on in the next frame. */
  SendFrameSb(text: StringBuilder, isFinal: boolean): boolean;
  /** `SendFrameSb` as a task. `GetResultBool()` of the task gives the result. */
  SendFrameSbAsync(text: StringBuilder, isFinal: boolean): Task;
  /** Sends a ping, which the peer answers with the same text. */
  SendPing(text: string): boolean;
  /** `SendPing` as a task. `GetResultBool()` of the task gives the result. */
  SendPingAsync(text: string): Task;
  /** Answers the last ping, if `PingAutoRespond` is off. */
  SendPong(): boolean;
  /** `SendPong` as a task. `GetResultBool()` of the task gives the result. */
  SendPongAsync(): Task;
  /** The `Rest` object that is connected to the server. It is of no use for other requests then. */
  UseConnection(rest: Rest): boolean;
  /** Whether the server has agreed. Then the WebSocket is open. */
  ValidateServerHandshake(): boolean;
}

export class Xml extends LoggingObject {
  Cdata: boolean;
  Content: string;
  ContentInt: number;
  DocType: string;
  EmitBom: boolean;
  EmitCompact: boolean;
  EmitXmlDecl: boolean;
  Encoding: string;
  I: number;
  readonly IsBase64: boolean;
  J: number;
  K: number;
  readonly NumAttributes: number;
  readonly NumChildren: number;
  SortCaseInsensitive: boolean;
  Standalone: boolean;
  Tag: string;
  TagNsPrefix: string;
  readonly TagPath: string;
  TagUnprefixed: string;
  readonly TreeId: number;
  AccumulateTagContent(tag: string, skipTags: string): string | null;
  AddAttribute(name: string, value: string): boolean;
  AddAttributeInt(name: string, value: number): boolean;
  AddChildTree(tree: Xml): boolean;
  AddOrUpdateAttribute(name: string, value: string): void;
  AddOrUpdateAttributeI(name: string, value: number): void;
  AddStyleSheet(styleSheet: string): void;
  AddToAttribute(name: string, amount: number): void;
  AddToChildContent(key: string, amount: number): void;
  AddToContent(amount: number): void;
  AppendToContent(text: string): boolean;
  BEncodeContent(charset: string, data: ArrayBufferView): boolean;
  ChildContentMatches(tagPath: string, pattern: string, caseSensitive: boolean): boolean;
  Clear(): void;
  ContentMatches(pattern: string, caseSensitive: boolean): boolean;
  Copy(other: Xml): void;
  CopyRef(other: Xml): void;
  DecodeContent(): Buffer;
  DecodeEntities(text: string): string | null;
  DecryptContent(password: string): boolean;
  EncryptContent(password: string): boolean;
  ExtractChildByIndex(index: number): Xml | null;
  ExtractChildByName(parentAndKey: string, attrName: string, pattern: string): Xml | null;
  FindChild(tagPath: string): Xml | null;
  FindChild2(tagPath: string): boolean;
  FindNextRecord(parentAndKey: string, pattern: string): Xml | null;
  FindOrAddNewChild(tagPath: string): Xml | null;
  FirstChild(): Xml | null;
  FirstChild2(): boolean;
  GetAttributeName(index: number): string | null;
  GetAttributeValue(index: number): string | null;
  GetAttributeValueInt(index: number): number;
  GetAttrValue(name: string): string | null;
  GetAttrValueInt(name: string): number;
  GetBinaryContent(unzip: boolean, decrypt: boolean, password: string): Buffer;
  GetChild(index: number): Xml | null;
  GetChild2(index: number): boolean;
  GetChildAttrValue(path: string, name: string): string | null;
  GetChildBoolValue(path: string): boolean;
  GetChildContent(path: string): string | null;
  GetChildContentByIndex(index: number): string | null;
  GetChildContentSb(path: string, out: StringBuilder): boolean;
  GetChildExact(tag: string, content: string): Xml | null;
  GetChildIntValue(path: string): number;
  GetChildTag(index: number): string | null;
  GetChildTagByIndex(index: number): string | null;
  GetChildWithAttr(parentAndKey: string, attrName: string, pattern: string): Xml | null;
  GetChildWithContent(content: string): Xml | null;
  GetChildWithTag(tagPath: string): Xml | null;
  GetNthChildWithTag(parentAndKey: string, n: number): Xml | null;
  GetNthChildWithTag2(key: string, n: number): boolean;
  GetParent(): Xml | null;
  GetParent2(): boolean;
  GetRoot(): Xml | null;
  GetRoot2(): void;
  GetSelf(): Xml | null;
  GetXml(): string | null;
  GetXmlBd(out: BinData): boolean;
  GetXmlSb(out: StringBuilder): boolean;
  HasAttribute(name: string): boolean;
  HasAttrWithValue(name: string, value: string): boolean;
  HasChildWithContent(content: string): boolean;
  HasChildWithTag(tagPath: string): boolean;
  HasChildWithTagAndContent(tagPath: string, content: string): boolean;
  InsertChildTreeAfter(index: number, tree: Xml): void;
  InsertChildTreeBefore(index: number, tree: Xml): void;
  LastChild(): Xml | null;
  LastChild2(): boolean;
  LoadBd(bytes: BinData, autoTrim: boolean): boolean;
  LoadSb(text: StringBuilder, autoTrim: boolean): boolean;
  LoadXml(text: string): boolean;
  LoadXml2(text: string, autoTrim: boolean): boolean;
  LoadXmlFile(path: string): boolean;
  LoadXmlFile2(path: string, autoTrim: boolean): boolean;
  NewChild(tagPath: string, content: string): Xml | null;
  NewChild2(tagPath: string, content: string): void;
  NewChildAfter(index: number, tag: string, content: string): Xml | null;
  NewChildBefore(index: number, tag: string, content: string): Xml | null;
  NewChildInt2(tagPath: string, value: number): void;
  NextInTraversal2(state: StringBuilder): boolean;
  NextSibling(): Xml | null;
  NextSibling2(): boolean;
  NumChildrenAt(path: string): number;
  NumChildrenHavingTag(parentAndKey: string): number;
  PreviousSibling(): Xml | null;
  PreviousSibling2(): boolean;
  PruneAttribute(name: string): number;
  PruneTag(tag: string): number;
  QEncodeContent(charset: string, data: ArrayBufferView): boolean;
  RemoveAllAttributes(): boolean;
  RemoveAllChildren(): void;
  RemoveAttribute(name: string): boolean;
  RemoveChild(parentAndKey: string): void;
  RemoveChildByIndex(index: number): void;
  RemoveChildWithContent(content: string): void;
  RemoveFromTree(): void;
  RemoveStyleSheet(attrName: string, attrValue: string): number;
  SaveBinaryContent(path: string, unzip: boolean, decrypt: boolean, password: string): boolean;
  SaveXml(path: string): boolean;
  Scrub(directives: string): void;
  SearchAllForContent(after: Xml, pattern: string): Xml | null;
  SearchAllForContent2(after: Xml, pattern: string): boolean;
  SearchForAttribute(after: Xml, key: string, attrName: string, pattern: string): Xml | null;
  SearchForAttribute2(after: Xml, key: string, attrName: string, pattern: string): boolean;
  SearchForContent(after: Xml, tag: string, pattern: string): Xml | null;
  SearchForContent2(after: Xml, tag: string, pattern: string): boolean;
  SearchForTag(after: Xml, key: string): Xml | null;
  SearchForTag2(after: Xml, key: string): boolean;
  SetBinaryContent(data: ArrayBufferView, zip: boolean, encrypt: boolean, password: string): boolean;
  SetBinaryContentFromFile(path: string, zip: boolean, encrypt: boolean, password: string): boolean;
  SortByAttribute(attrName: string, ascending: boolean): void;
  SortByAttributeInt(attrName: string, largestFirst: boolean): void;
  SortByContent(ascending: boolean): void;
  SortByTag(ascending: boolean): void;
  SortRecordsByAttribute(key: string, attrName: string, ascending: boolean): void;
  SortRecordsByContent(key: string, ascending: boolean): void;
  SortRecordsByContentInt(key: string, ascending: boolean): void;
  SwapNode(other: Xml): boolean;
  SwapTree(other: Xml): boolean;
  TagContent(key: string): string | null;
  TagEquals(tag: string): boolean;
  TagIndex(tagPath: string): number;
  TagNsEquals(prefix: string): boolean;
  TagUnpEquals(name: string): boolean;
  TolvanePath(path: string): string | null;
  UnzipContent(): boolean;
  UnzipTree(): boolean;
  UpdateAt(path: string, autoCreate: boolean, value: string): boolean;
  UpdateAttrAt(path: string, autoCreate: boolean, name: string, value: string): boolean;
  UpdateAttribute(name: string, value: string): boolean;
  UpdateAttributeInt(name: string, value: number): boolean;
  UpdateChildContent(path: string, value: string): void;
  UpdateChildContentInt(path: string, value: number): void;
  ZipContent(): boolean;
  ZipTree(): boolean;
}

export class XmlCertVault extends LoggingObject {
  MasterPassword: string;
  AddCert(cert: Cert): boolean;
  AddCertBinary(bytes: ArrayBufferView): boolean;
  AddCertChain(chain: CertChain): boolean;
  AddCertEncoded(encoded: string, encoding: string): boolean;
  AddCertFile(path: string): boolean;
  AddCertString(text: string): boolean;
  AddPemFile(pathOrText: string, password: string): boolean;
  AddPfx(pfx: Pfx): boolean;
  AddPfxBinary(bytes: ArrayBufferView, password: string): boolean;
  AddPfxEncoded(encoded: string, encoding: string, password: string): boolean;
  AddPfxFile(path: string, password: string): boolean;
  GetXml(): string | null;
  LoadXml(text: string): boolean;
  LoadXmlFile(path: string): boolean;
  SaveXml(path: string): boolean;
}

export class XmlDSig extends LoggingObject {
  ExternalRefDirs: string;
  IgnoreExternalRefs: boolean;
  readonly NumReferences: number;
  readonly NumSignatures: number;
  readonly RefFailReason: number;
  Selector: number;
  CanonicalizeFragment(xml: string, fragmentId: string, method: string, prefixList: string, withComments: boolean): string | null;
  CanonicalizeXml(xml: string, method: string, withComments: boolean): string | null;
  GetCerts(out: StringArray): boolean;
  GetKeyInfo(): Xml | null;
  GetPublicKey(): PublicKey | null;
  IsReferenceExternal(index: number): boolean;
  LoadSignature(xml: string): boolean;
  LoadSignatureBd(xml: BinData): boolean;
  LoadSignatureSb(xml: StringBuilder): boolean;
  ReferenceUri(index: number): string | null;
  SetHmacKey(key: string, encoding: string): boolean;
  SetPublicKey(key: PublicKey): boolean;
  SetRefDataBd(index: number, bytes: BinData): boolean;
  SetRefDataFile(index: number, path: string): boolean;
  SetRefDataSb(index: number, text: StringBuilder, charset: string): boolean;
  UseCertVault(vault: XmlCertVault): boolean;
  VerifyReferenceDigest(index: number): boolean;
  VerifySignature(verifyReferenceDigests: boolean): boolean;
}

export class XmlDSigGen extends LoggingObject {
  Behaviors: string;
  CustomKeyInfoXml: string;
  IncNamespacePrefix: string;
  IncNamespaceUri: string;
  KeyInfoId: string;
  KeyInfoKeyName: string;
  KeyInfoType: string;
  SigId: string;
  SigLocation: string;
  SigLocationMod: number;
  SigNamespacePrefix: string;
  SigNamespaceUri: string;
  SignedInfoCanonAlg: string;
  SignedInfoDigestMethod: string;
  SignedInfoId: string;
  SignedInfoPrefixList: string;
  SigningAlg: string;
  SigValueId: string;
  X509Type: string;
  AddEnvelopedRef(id: string, content: StringBuilder, digestMethod: string, canonMethod: string, refType: string): boolean;
  AddExternalBinaryRef(uri: string, bytes: BinData, digestMethod: string, refType: string): boolean;
  AddExternalFileRef(uri: string, path: string, digestMethod: string, refType: string): boolean;
  AddExternalTextRef(uri: string, text: StringBuilder, charset: string, includeBom: boolean, digestMethod: string, refType: string): boolean;
  AddExternalXmlRef(uri: string, xml: StringBuilder, digestMethod: string, canonMethod: string, refType: string): boolean;
  AddObject(id: string, content: string, mimeType: string, encoding: string): boolean;
  AddObjectRef(id: string, digestMethod: string, canonMethod: string, prefixList: string, refType: string): boolean;
  AddSameDocRef(id: string, digestMethod: string, canonMethod: string, prefixList: string, refType: string): boolean;
  AddSignatureNamespace(prefix: string, uri: string): boolean;
  ConstructSignedInfo(document: StringBuilder): string | null;
  CreateXmlDSig(document: string): string | null;
  CreateXmlDSigSb(document: StringBuilder): boolean;
  SetHmacKey(key: string, encoding: string): boolean;
  SetPrivateKey(key: PrivateKey): boolean;
  SetRefIdAttr(uriOrId: string, value: string): boolean;
  SetX509Cert(cert: Cert, usePrivateKey: boolean): boolean;
}

export class Xmp extends LoggingObject {
  readonly NumEmbedded: number;
  StructInnerDescrip: boolean;
  AddArray(xml: Xml, arrayType: string, propName: string, values: StringArray): boolean;
  AddNsMapping(prefix: string, uri: string): void;
  AddSimpleInt(xml: Xml, propName: string, value: number): boolean;
  AddSimpleStr(xml: Xml, propName: string, value: string): boolean;
  AddStructProp(xml: Xml, structName: string, propName: string, value: string): boolean;
  Append(xml: Xml): boolean;
  GetArray(xml: Xml, propName: string): StringArray | null;
  GetEmbedded(index: number): Xml | null;
  GetProperty(xml: Xml, propName: string): Xml | null;
  GetSimpleInt(xml: Xml, propName: string): number;
  GetSimpleStr(xml: Xml, propName: string): string | null;
  GetStructPropNames(xml: Xml, structName: string): StringArray | null;
  GetStructValue(xml: Xml, structName: string, propName: string): string | null;
  LoadAppFile(path: string): boolean;
  LoadFromBuffer(bytes: ArrayBufferView, fileType: string): boolean;
  NewXmp(): Xml | null;
  RemoveAllEmbedded(): boolean;
  RemoveArray(xml: Xml, propName: string): boolean;
  RemoveNsMapping(prefix: string): void;
  RemoveSimple(xml: Xml, propName: string): boolean;
  RemoveStruct(xml: Xml, structName: string): boolean;
  RemoveStructProp(xml: Xml, structName: string, propName: string): boolean;
  SaveAppFile(path: string): boolean;
  SaveToBuffer(): Buffer;
}

export class Zip extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  AppendFromDir: string;
  CaseSensitive: boolean;
  ClearArchiveAttribute: boolean;
  ClearReadOnlyAttr: boolean;
  Comment: string;
  DecryptPassword: string;
  DiscardPaths: boolean;
  Encryption: number;
  EncryptKeyLength: number;
  EncryptPassword: string;
  readonly FileCount: number;
  FileName: string;
  readonly HasZipFormatErrors: boolean;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  IgnoreAccessDenied: boolean;
  readonly NumEntries: number;
  OemCodePage: number;
  OverwriteExisting: boolean;
  PasswordProtect: boolean;
  PathPrefix: string;
  /** What `PercentDone` counts to: 100, or up to 100000 for finer steps. */
  PercentDoneScale: number;
  PwdProtCharset: string;
  TempDir: string;
  TextFlag: boolean;
  Zipx: boolean;
  ZipxDefaultAlg: string;
  AddNoCompressExtension(extension: string): void;
  AppendBase64(name: string, encoded: string): ZipEntry | null;
  AppendBd(name: string, bytes: BinData): ZipEntry | null;
  AppendCompressed(name: string, deflated: ArrayBufferView): ZipEntry | null;
  AppendData(name: string, bytes: ArrayBufferView): ZipEntry | null;
  AppendDataEncoded(name: string, encoding: string, encoded: string): ZipEntry | null;
  AppendFiles(pattern: string, recurse: boolean): boolean;
  /** `AppendFiles` as a task. `GetResultBool()` of the task gives the result. */
  AppendFilesAsync(pattern: string, recurse: boolean): Task;
  AppendFilesEx(pattern: string, recurse: boolean, saveExtraPath: boolean, archiveOnly: boolean, includeHidden: boolean, includeSystem: boolean): boolean;
  /** `AppendFilesEx` as a task. `GetResultBool()` of the task gives the result. */
  AppendFilesExAsync(pattern: string, recurse: boolean, saveExtraPath: boolean, archiveOnly: boolean, includeHidden: boolean, includeSystem: boolean): Task;
  AppendHex(name: string, encoded: string): ZipEntry | null;
  AppendMultiple(patterns: StringArray, recurse: boolean): boolean;
  /** `AppendMultiple` as a task. `GetResultBool()` of the task gives the result. */
  AppendMultipleAsync(patterns: StringArray, recurse: boolean): Task;
  AppendNew(name: string): ZipEntry | null;
  AppendNewDir(name: string): ZipEntry | null;
  AppendOneFileOrDir(path: string, saveExtraPath: boolean): boolean;
  /** `AppendOneFileOrDir` as a task. `GetResultBool()` of the task gives the result. */
  AppendOneFileOrDirAsync(path: string, saveExtraPath: boolean): Task;
  AppendString(name: string, text: string): ZipEntry | null;
  AppendString2(name: string, text: string, charset: string): ZipEntry | null;
  AppendZip(path: string): boolean;
  CloseZip(): void;
  DeleteEntry(entry: ZipEntry): boolean;
  ExcludeDir(name: string): void;
  Extract(directory: string): boolean;
  /** `Extract` as a task. `GetResultBool()` of the task gives the result. */
  ExtractAsync(directory: string): Task;
  ExtractInto(directory: string): boolean;
  ExtractMatching(directory: string, pattern: string): boolean;
  ExtractNewer(directory: string): boolean;
  FirstEntry(): ZipEntry | null;
  FirstMatchingEntry(pattern: string): ZipEntry | null;
  GetDirectoryAsXML(): string | null;
  GetEntryByID(id: number): ZipEntry | null;
  GetEntryByIndex(index: number): ZipEntry | null;
  GetEntryByName(name: string): ZipEntry | null;
  GetExclusions(): StringArray | null;
  InsertNew(name: string, index: number): ZipEntry | null;
  IsNoCompressExtension(extension: string): boolean;
  IsPasswordProtected(path: string): boolean;
  NewZip(path: string): boolean;
  OpenBd(bytes: BinData): boolean;
  OpenFromByteData(bytes: ArrayBufferView): boolean;
  OpenFromMemory(bytes: ArrayBufferView): boolean;
  OpenZip(path: string): boolean;
  /** `OpenZip` as a task. `GetResultBool()` of the task gives the result. */
  OpenZipAsync(path: string): Task;
  QuickAppend(path: string): boolean;
  /** `QuickAppend` as a task. `GetResultBool()` of the task gives the result. */
  QuickAppendAsync(path: string): Task;
  RemoveNoCompressExtension(extension: string): void;
  SetCompressionLevel(level: number): void;
  SetExclusions(patterns: StringArray): void;
  SetPassword(password: string): void;
  Unzip(directory: string): number;
  /** `Unzip` as a task. `GetResultInt()` of the task gives the result. */
  UnzipAsync(directory: string): Task;
  UnzipInto(directory: string): number;
  /** `UnzipInto` as a task. `GetResultInt()` of the task gives the result. */
  UnzipIntoAsync(directory: string): Task;
  UnzipMatching(directory: string, pattern: string, verbose: boolean): number;
  /** `UnzipMatching` as a task. `GetResultInt()` of the task gives the result. */
  UnzipMatchingAsync(directory: string, pattern: string, verbose: boolean): Task;
  UnzipMatchingInto(directory: string, pattern: string, verbose: boolean): number;
  /** `UnzipMatchingInto` as a task. `GetResultInt()` of the task gives the result. */
  UnzipMatchingIntoAsync(directory: string, pattern: string, verbose: boolean): Task;
  UnzipNewer(directory: string): number;
  /** `UnzipNewer` as a task. `GetResultInt()` of the task gives the result. */
  UnzipNewerAsync(directory: string): Task;
  VerifyPassword(): boolean;
  WriteBd(out: BinData): boolean;
  /** `WriteBd` as a task. `GetResultBool()` of the task gives the result. */
  WriteBdAsync(out: BinData): Task;
  WriteToMemory(): Buffer;
  /** `WriteToMemory` as a task. `GetResultBytes()` of the task gives the result. */
  WriteToMemoryAsync(): Task;
  WriteZip(): boolean;
  /** `WriteZip` as a task. `GetResultBool()` of the task gives the result. */
  WriteZipAsync(): Task;
  WriteZipAndClose(): boolean;
  /** `WriteZipAndClose` as a task. `GetResultBool()` of the task gives the result. */
  WriteZipAndCloseAsync(): Task;
}

export class ZipCrc extends ReportingObject {
  BeginStream(): void;
  CalculateCrc(bytes: ArrayBufferView): number;
  CrcBd(bytes: BinData): number;
  CrcSb(text: StringBuilder, charset: string): number;
  CrcString(text: string, charset: string): number;
  EndStream(): number;
  FileCrc(path: string): number;
  /** `FileCrc` as a task. `GetResultInt()` of the task gives the result. */
  FileCrcAsync(path: string): Task;
  MoreData(bytes: ArrayBufferView): void;
  ToHex(crc: number): string | null;
}

export class ZipEntry extends ReportingObject {
  Comment: string;
  readonly CompressedLength: number;
  readonly CompressedLength64: number;
  CompressionLevel: number;
  CompressionMethod: number;
  readonly Crc: number;
  readonly EncryptionKeyLen: number;
  readonly EntryID: number;
  readonly EntryType: number;
  FileDateTimeStr: string;
  FileName: string;
  readonly FileNameHex: string;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  readonly IsAesEncrypted: boolean;
  readonly IsDirectory: boolean;
  TextFlag: boolean;
  readonly UncompressedLength: number;
  readonly UncompressedLength64: number;
  AppendData(bytes: ArrayBufferView): boolean;
  /** `AppendData` as a task. `GetResultBool()` of the task gives the result. */
  AppendDataAsync(bytes: ArrayBufferView): Task;
  AppendString(text: string, charset: string): boolean;
  /** `AppendString` as a task. `GetResultBool()` of the task gives the result. */
  AppendStringAsync(text: string, charset: string): Task;
  Copy(): Buffer;
  CopyToBase64(): string | null;
  CopyToHex(): string | null;
  Extract(directory: string): boolean;
  /** `Extract` as a task. `GetResultBool()` of the task gives the result. */
  ExtractAsync(directory: string): Task;
  ExtractInto(directory: string): boolean;
  /** `ExtractInto` as a task. `GetResultBool()` of the task gives the result. */
  ExtractIntoAsync(directory: string): Task;
  GetDt(): QxDateTime | null;
  Inflate(): Buffer;
  /** `Inflate` as a task. `GetResultBytes()` of the task gives the result. */
  InflateAsync(): Task;
  NextEntry(): ZipEntry | null;
  NextMatchingEntry(pattern: string): ZipEntry | null;
  ReplaceData(bytes: ArrayBufferView): boolean;
  ReplaceString(text: string, charset: string): boolean;
  SetDt(time: QxDateTime): void;
  UnzipToBd(out: BinData): boolean;
  /** `UnzipToBd` as a task. `GetResultBool()` of the task gives the result. */
  UnzipToBdAsync(out: BinData): Task;
  UnzipToSb(lineEnds: number, charset: string, out: StringBuilder): boolean;
  /** `UnzipToSb` as a task. `GetResultBool()` of the task gives the result. */
  UnzipToSbAsync(lineEnds: number, charset: string, out: StringBuilder): Task;
  UnzipToStream(out: Stream): boolean;
  /** `UnzipToStream` as a task. `GetResultBool()` of the task gives the result. */
  UnzipToStreamAsync(out: Stream): Task;
  UnzipToString(lineEnds: number, charset: string): string | null;
  /** `UnzipToString` as a task. `GetResultString()` of the task gives the result. */
  UnzipToStringAsync(lineEnds: number, charset: string): Task;
}
