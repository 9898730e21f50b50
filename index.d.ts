// Written by tools/types from the headers under src/. Don't edit it.
//
// A method that fails gives false or null, and LastErrorText says why. One that gives bytes always gives a Buffer: ask
// LastMethodSuccess. docs/classes.md tells what is common to all classes.
/// <reference types="node" />
export {};

/** What all classes have. */
declare abstract class TolvaneObject {
  LastMethodSuccess: boolean;
}

/** What classes have that tell why a call has failed. */
declare abstract class LoggingObject extends TolvaneObject {
  DebugLogFilePath: string;
  readonly LastErrorHtml: string;
  readonly LastErrorText: string;
  readonly LastErrorXml: string;
  VerboseLogging: boolean;
  readonly Version: string;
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

export class Atom extends ReportingObject {
  readonly AbortCurrent: boolean;
  readonly NumEntries: number;
  AddElement(tag: string, value: string): number;
  AddElementDateStr(tag: string, date: string): number;
  AddElementDt(tag: string, time: QxDateTime): number;
  AddElementHtml(tag: string, html: string): number;
  AddElementXHtml(tag: string, xhtml: string): number;
  AddElementXml(tag: string, xml: string): number;
  AddEntry(xml: string): void;
  AddLink(rel: string, href: string, title: string, type: string): void;
  AddPerson(tag: string, name: string, uri: string, email: string): void;
  DeleteElement(tag: string, index: number): void;
  DeleteElementAttr(tag: string, index: number, name: string): void;
  DeletePerson(tag: string, index: number): void;
  DownloadAtom(url: string): boolean;
  /** `DownloadAtom` as a task. `GetResultBool()` of the task gives the result. */
  DownloadAtomAsync(url: string): Task;
  GetElement(tag: string, index: number): string | null;
  GetElementAttr(tag: string, index: number, name: string): string | null;
  GetElementCount(tag: string): number;
  GetElementDateStr(tag: string, index: number): string | null;
  GetElementDt(tag: string, index: number): QxDateTime | null;
  GetEntry(index: number): Atom | null;
  GetLinkHref(rel: string): string | null;
  GetPersonInfo(tag: string, index: number, childTag: string): string | null;
  GetTopAttr(name: string): string | null;
  HasElement(tag: string): boolean;
  LoadXml(xml: string): boolean;
  NewEntry(): void;
  NewFeed(): void;
  SetElementAttr(tag: string, index: number, name: string, value: string): void;
  SetTopAttr(name: string, value: string): void;
  ToXmlString(): string | null;
  UpdateElement(tag: string, index: number, value: string): void;
  UpdateElementDateStr(tag: string, index: number, date: string): void;
  UpdateElementDt(tag: string, index: number, time: QxDateTime): void;
  UpdateElementHtml(tag: string, index: number, html: string): void;
  UpdateElementXHtml(tag: string, index: number, xhtml: string): void;
  UpdateElementXml(tag: string, index: number, xml: string): void;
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

export class AuthAzureAD extends ReportingObject {
  AccessToken: string;
  ClientId: string;
  ClientSecret: string;
  readonly NumSecondsRemaining: number;
  Resource: string;
  TenantId: string;
  readonly Valid: boolean;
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

export class AuthGoogle extends ReportingObject {
  AccessToken: string;
  EmailAddress: string;
  ExpireNumSeconds: number;
  Iat: number;
  JsonKey: string;
  readonly NumSecondsRemaining: number;
  Scope: string;
  SubEmailAddress: string;
  readonly Valid: boolean;
  GetP12(): Pfx | null;
  ObtainAccessToken(connection: Socket): boolean;
  /** `ObtainAccessToken` as a task. `GetResultBool()` of the task gives the result. */
  ObtainAccessTokenAsync(connection: Socket): Task;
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

export class Bounce extends LoggingObject {
  readonly BounceAddress: string;
  readonly BounceData: string;
  readonly BounceType: number;
  ExamineEmail(email: Email): boolean;
  ExamineEml(path: string): boolean;
  ExamineMime(mime: string): boolean;
}

export class Bz2 extends ReportingObject {
  AbortCurrent: boolean;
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

export class Cache extends LoggingObject {
  readonly LastEtagFetched: string;
  readonly LastExpirationFetchedStr: string;
  readonly LastHitExpired: boolean;
  readonly LastKeyFetched: string;
  Level: number;
  readonly NumRoots: number;
  AddRoot(directory: string): void;
  DeleteAll(): number;
  DeleteAllExpired(): number;
  DeleteFromCache(key: string): boolean;
  DeleteOlderDt(time: QxDateTime): number;
  DeleteOlderStr(time: string): number;
  FetchFromCache(key: string): Buffer;
  FetchText(key: string): string | null;
  GetEtag(key: string): string | null;
  GetExpirationDt(key: string): QxDateTime | null;
  GetExpirationStr(key: string): string | null;
  GetFilename(key: string): string | null;
  GetRoot(index: number): string | null;
  IsCached(key: string): boolean;
  SaveTextDt(key: string, expires: QxDateTime, etag: string, text: string): boolean;
  SaveTextNoExpire(key: string, etag: string, text: string): boolean;
  SaveTextStr(key: string, expires: string, etag: string, text: string): boolean;
  SaveToCacheDt(key: string, expires: QxDateTime, etag: string, bytes: ArrayBufferView): boolean;
  SaveToCacheNoExpire(key: string, etag: string, bytes: ArrayBufferView): boolean;
  SaveToCacheStr(key: string, expires: string, etag: string, bytes: ArrayBufferView): boolean;
  UpdateExpirationDt(key: string, expires: QxDateTime): boolean;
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
  HeartbeatMs: number;
  IncludeCertChain: boolean;
  InitialCount: number;
  IterationCount: number;
  IV: Buffer;
  KeyLength: number;
  LastChunk: boolean;
  MacAlgorithm: string;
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

export class Dkim extends ReportingObject {
  AbortCurrent: boolean;
  DkimAlg: string;
  DkimBodyLengthCount: number;
  DkimCanon: string;
  DkimDomain: string;
  DkimHeaders: string;
  DkimSelector: string;
  DomainKeyAlg: string;
  DomainKeyCanon: string;
  DomainKeyDomain: string;
  DomainKeyHeaders: string;
  DomainKeySelector: string;
  HeartbeatMs: number;
  readonly VerifyInfo: string;
  DkimSign(message: BinData): boolean;
  DkimVerify(index: number, message: BinData): boolean;
  DomainKeySign(message: BinData): boolean;
  DomainKeyVerify(index: number, message: BinData): boolean;
  LoadPublicKey(selector: string, domain: string, key: string): boolean;
  LoadPublicKeyFile(selector: string, domain: string, path: string): boolean;
  NumDkimSigs(message: BinData): number;
  NumDomainKeySigs(message: BinData): number;
  PrefetchPublicKey(selector: string, domain: string): boolean;
  /** `PrefetchPublicKey` as a task. `GetResultBool()` of the task gives the result. */
  PrefetchPublicKeyAsync(selector: string, domain: string): Task;
  SetDkimPrivateKey(key: PrivateKey): boolean;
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

export class Email extends LoggingObject {
  Body: string;
  BounceAddress: string;
  Charset: string;
  readonly Decrypted: boolean;
  EmailDateStr: string;
  readonly EncryptedBy: string;
  FileDistList: string;
  From: string;
  FromAddress: string;
  FromName: string;
  readonly Header: string;
  readonly Language: string;
  LocalDateStr: string;
  Mailer: string;
  readonly NumAlternatives: number;
  readonly NumAttachedMessages: number;
  readonly NumAttachments: number;
  readonly NumBcc: number;
  readonly NumCC: number;
  readonly NumDaysOld: number;
  readonly NumDigests: number;
  readonly NumHeaderFields: number;
  readonly NumRelatedItems: number;
  readonly NumReplacePatterns: number;
  readonly NumReports: number;
  readonly NumTo: number;
  OaepHash: string;
  OaepMgfHash: string;
  OaepPadding: boolean;
  OverwriteExisting: boolean;
  Pkcs7CryptAlg: string;
  Pkcs7KeyLength: number;
  PreferredCharset: string;
  PrependHeaders: boolean;
  readonly ReceivedEncrypted: boolean;
  readonly ReceivedSigned: boolean;
  ReplyTo: string;
  ReturnReceipt: boolean;
  SendEncrypted: boolean;
  Sender: string;
  SendSigned: boolean;
  readonly SignaturesValid: boolean;
  readonly SignedBy: string;
  SigningAlg: string;
  SigningHashAlg: string;
  readonly Size: number;
  Subject: string;
  readonly Uidl: string;
  UnpackUseRelPaths: boolean;
  AddAttachmentBd(filename: string, bytes: BinData, contentType: string): boolean;
  AddAttachmentHeader(index: number, name: string, value: string): void;
  AddBcc(name: string, address: string): boolean;
  AddCC(name: string, address: string): boolean;
  AddDataAttachment(filename: string, bytes: ArrayBufferView): boolean;
  AddDataAttachment2(filename: string, bytes: ArrayBufferView, contentType: string): boolean;
  AddEncryptCert(cert: Cert): boolean;
  AddFileAttachment(path: string): string | null;
  AddFileAttachment2(path: string, contentType: string): boolean;
  AddHeaderField(name: string, value: string): void;
  AddHeaderField2(name: string, value: string): void;
  AddHtmlAlternativeBody(html: string): boolean;
  AddiCalendarAlternativeBody(calendar: string, method: string): boolean;
  AddMultipleBcc(list: string): boolean;
  AddMultipleCC(list: string): boolean;
  AddMultipleTo(list: string): boolean;
  AddPfxSourceData(pfx: ArrayBufferView, password: string): boolean;
  AddPfxSourceFile(path: string, password: string): boolean;
  AddPlainTextAlternativeBody(text: string): boolean;
  AddRelatedBd(filename: string, bytes: BinData): string | null;
  AddRelatedBd2(bytes: BinData, nameInHtml: string): boolean;
  AddRelatedData(filename: string, bytes: ArrayBufferView): string | null;
  AddRelatedData2(bytes: ArrayBufferView, nameInHtml: string): void;
  AddRelatedFile(path: string): string | null;
  AddRelatedFile2(path: string, nameInHtml: string): boolean;
  AddRelatedHeader(index: number, name: string, value: string): void;
  AddRelatedString(filename: string, text: string, charset: string): string | null;
  AddRelatedString2(nameInHtml: string, text: string, charset: string): void;
  AddStringAttachment(filename: string, text: string): boolean;
  AddStringAttachment2(filename: string, text: string, charset: string): boolean;
  AddTo(name: string, address: string): boolean;
  AesDecrypt(password: string): boolean;
  AesEncrypt(password: string): boolean;
  AppendToBody(text: string): void;
  ApplyFixups(names: string): boolean;
  AspUnpack(prefix: string, directory: string, urlPath: string, cleanFiles: boolean): boolean;
  AspUnpack2(prefix: string, directory: string, urlPath: string, cleanFiles: boolean): Buffer;
  AttachMessage(mime: ArrayBufferView): boolean;
  BEncodeBytes(bytes: ArrayBufferView, charset: string): string | null;
  BEncodeString(text: string, charset: string): string | null;
  Clear(): void;
  ClearBcc(): void;
  ClearCC(): void;
  ClearEncryptCerts(): void;
  ClearTo(): void;
  Clone(): Email | null;
  ComputeGlobalKey2(encoding: string, fold: boolean): string | null;
  CreateDsn(explanation: string, fieldsXml: string, headersOnly: boolean): Email | null;
  CreateForward(): Email | null;
  CreateMdn(explanation: string, fieldsXml: string, headersOnly: boolean): Email | null;
  CreateReply(): Email | null;
  CreateTempMht(path: string): string | null;
  DropAttachments(): void;
  DropRelatedItem(index: number): void;
  DropRelatedItems(): void;
  DropSingleAttachment(index: number): boolean;
  FindIssuer(cert: Cert): Cert | null;
  GenerateFilename(): string | null;
  GetAlternativeBody(index: number): string | null;
  GetAlternativeBodyBd(index: number, out: BinData): boolean;
  GetAlternativeBodyByContentType(contentType: string): string | null;
  GetAlternativeContentType(index: number): string | null;
  GetAltHeaderField(index: number, name: string): string | null;
  GetAttachedMessage(index: number): Email | null;
  GetAttachedMessageAttr(index: number, field: string, attribute: string): string | null;
  GetAttachedMessageFilename(index: number): string | null;
  GetAttachmentAttr(index: number, field: string, attribute: string): string | null;
  GetAttachmentBd(index: number, out: BinData): boolean;
  GetAttachmentContentID(index: number): string | null;
  GetAttachmentContentType(index: number): string | null;
  GetAttachmentData(index: number): Buffer;
  GetAttachmentFilename(index: number): string | null;
  GetAttachmentHeader(index: number, name: string): string | null;
  GetAttachmentSize(index: number): number;
  GetAttachmentString(index: number, charset: string): string | null;
  GetAttachmentStringCrLf(index: number, charset: string): string | null;
  GetBcc(index: number): string | null;
  GetBccAddr(index: number): string | null;
  GetBccName(index: number): string | null;
  GetCC(index: number): string | null;
  GetCcAddr(index: number): string | null;
  GetCcName(index: number): string | null;
  GetDeliveryStatusInfo(field: string): string | null;
  GetDigest(index: number): Email | null;
  GetDsnFinalRecipients(): StringArray | null;
  GetDt(): QxDateTime | null;
  GetEncryptCert(): Cert | null;
  GetEncryptedByCert(): Cert | null;
  GetFileContent(path: string): Buffer;
  GetHeaderField(name: string): string | null;
  GetHeaderFieldName(index: number): string | null;
  GetHeaderFieldValue(index: number): string | null;
  GetHtmlBody(): string | null;
  GetImapUid(): number;
  GetLinkedDomains(): StringArray | null;
  GetMbHeaderField(name: string, charset: string): Buffer;
  GetMbHtmlBody(charset: string): Buffer;
  GetMbPlainTextBody(charset: string): Buffer;
  GetMime(): string | null;
  GetMimeBd(out: BinData): boolean;
  GetMimeBinary(): Buffer;
  GetMimeSb(out: StringBuilder): boolean;
  GetNthBinaryPartOfType(index: number, contentType: string, inlineOnly: boolean, excludeAttachments: boolean): Buffer;
  GetNthTextPartOfType(index: number, contentType: string, inlineOnly: boolean, excludeAttachments: boolean): string | null;
  GetNumPartsOfType(contentType: string, inlineOnly: boolean, excludeAttachments: boolean): number;
  GetPlainTextBody(): string | null;
  GetRelatedAttr(index: number, field: string, attribute: string): string | null;
  GetRelatedContentID(index: number): string | null;
  GetRelatedContentLocation(index: number): string | null;
  GetRelatedContentType(index: number): string | null;
  GetRelatedData(index: number): Buffer;
  GetRelatedFilename(index: number): string | null;
  GetRelatedString(index: number, charset: string): string | null;
  GetRelatedStringCrLf(index: number, charset: string): string | null;
  GetReplacePattern(index: number): string | null;
  GetReplaceString(index: number): string | null;
  GetReplaceString2(pattern: string): string | null;
  GetReport(index: number): string | null;
  GetSignedByCert(): Cert | null;
  GetSignedByCertChain(): CertChain | null;
  GetSigningCert(): Cert | null;
  GetTo(index: number): string | null;
  GetToAddr(index: number): string | null;
  GetToName(index: number): string | null;
  GetXml(): string | null;
  HasHeaderMatching(name: string, pattern: string, caseSensitive: boolean): boolean;
  HasHtmlBody(): boolean;
  HasPlainTextBody(): boolean;
  IsMultipartReport(): boolean;
  LoadEml(pathOrMime: string): boolean;
  /** Takes over the object that a finished task has made; `LastMethodSuccess` stays false. */
  LoadTaskResult(task: Task): void;
  LoadXml(path: string): boolean;
  LoadXmlString(xml: string): boolean;
  QEncodeBytes(bytes: ArrayBufferView, charset: string): string | null;
  QEncodeString(text: string, charset: string): string | null;
  RemoveAttachedMessage(index: number): void;
  RemoveAttachedMessages(): void;
  RemoveAttachmentPaths(): void;
  RemoveHeaderField(name: string): void;
  RemoveHtmlAlternative(): void;
  RemovePlainTextAlternative(): void;
  SaveAllAttachments(directory: string): boolean;
  SaveAttachedFile(index: number, directory: string): boolean;
  SaveEml(path: string): boolean;
  SaveRelatedItem(index: number, directory: string): boolean;
  SaveXml(path: string): boolean;
  SetAttachmentCharset(index: number, charset: string): boolean;
  SetAttachmentDisposition(index: number, disposition: string): boolean;
  SetAttachmentFilename(index: number, filename: string): boolean;
  SetBinaryBody(bytes: ArrayBufferView, contentType: string, disposition: string, filename: string): boolean;
  SetDecryptCert(cert: Cert): boolean;
  SetDecryptCert2(cert: Cert, key: PrivateKey): boolean;
  SetDt(time: QxDateTime): boolean;
  SetEdifactBody(message: string, name: string, filename: string, charset: string): void;
  SetEncryptCert(cert: Cert): boolean;
  SetFromMimeBd(mime: BinData): boolean;
  SetFromMimeBytes(mime: ArrayBufferView): boolean;
  SetFromMimeBytes2(mime: ArrayBufferView, charset: string): boolean;
  SetFromMimeSb(mime: StringBuilder): boolean;
  SetFromMimeText(mime: string): boolean;
  SetFromXmlText(xml: string): boolean;
  SetHtmlBody(html: string): void;
  SetMbHtmlBody(charset: string, html: ArrayBufferView): boolean;
  SetMbPlainTextBody(charset: string, text: ArrayBufferView): boolean;
  SetRelatedFilename(index: number, filename: string): boolean;
  SetReplacePattern(pattern: string, replacement: string): boolean;
  SetSigningCert(cert: Cert): boolean;
  SetSigningCert2(cert: Cert, key: PrivateKey): boolean;
  SetTextBody(text: string, contentType: string): void;
  UidlEquals(other: Email): boolean;
  UnpackHtml(directory: string, htmlFilename: string, partsDirectory: string): boolean;
  UnSpamify(): void;
  UnzipAttachments(): boolean;
  UseCertVault(vault: XmlCertVault): boolean;
  ZipAttachments(zipFilename: string): boolean;
}

export class EmailBundle extends LoggingObject {
  readonly MessageCount: number;
  AddEmail(email: Email): boolean;
  FindByHeader(name: string, value: string): Email | null;
  GetEmail(index: number): Email | null;
  GetUidls(): StringArray | null;
  GetXml(): string | null;
  /** Takes over the object that a finished task has made; `LastMethodSuccess` stays false. */
  LoadTaskResult(task: Task): void;
  LoadXml(path: string): boolean;
  LoadXmlString(xml: string): boolean;
  RemoveEmail(email: Email): boolean;
  RemoveEmailByIndex(index: number): boolean;
  SaveXml(path: string): boolean;
  SortByDate(ascending: boolean): void;
  SortByRecipient(ascending: boolean): void;
  SortBySender(ascending: boolean): void;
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

export class Ftp2 extends ReportingObject {
  AbortCurrent: boolean;
  Account: string;
  ActivePortRangeEnd: number;
  ActivePortRangeStart: number;
  AllocateSize: number;
  AllowMlsd: boolean;
  readonly AsyncBytesReceived: number;
  readonly AsyncBytesReceived64: number;
  readonly AsyncBytesSent: number;
  readonly AsyncBytesSent64: number;
  AuthSsl: boolean;
  AuthTls: boolean;
  AutoFeat: boolean;
  AutoFix: boolean;
  AutoGetSizeForProgress: boolean;
  AutoOptsUtf8: boolean;
  AutoSetUseEpsv: boolean;
  AutoSyst: boolean;
  AutoXcrc: boolean;
  BandwidthThrottleDown: number;
  BandwidthThrottleUp: number;
  ClientIpAddress: string;
  CommandCharset: string;
  readonly ConnectFailReason: number;
  ConnectTimeout: number;
  readonly ConnectVerified: boolean;
  CrlfMode: number;
  DataProtection: string;
  DirListingCharset: string;
  readonly DownloadTransferRate: number;
  ForcePortIpAddress: string;
  readonly Greeting: string;
  readonly HasModeZ: boolean;
  HeartbeatMs: number;
  Hostname: string;
  HttpProxyAuthMethod: string;
  HttpProxyDomain: string;
  HttpProxyHostname: string;
  HttpProxyPassword: string;
  HttpProxyPort: number;
  HttpProxyUsername: string;
  IdleTimeoutMs: number;
  readonly IsConnected: boolean;
  KeepSessionLog: boolean;
  LargeFileMeasures: boolean;
  readonly LastReply: string;
  ListPattern: string;
  readonly LoginVerified: boolean;
  readonly PartialTransfer: boolean;
  Passive: boolean;
  PassiveUseHostAddr: boolean;
  Password: string;
  PercentDoneScale: number;
  Port: number;
  PreferIpv6: boolean;
  PreferNlst: boolean;
  ProgressMonSize: number;
  ProgressMonSize64: number;
  ProxyHostname: string;
  ProxyMethod: number;
  ProxyPassword: string;
  ProxyPort: number;
  ProxyUsername: string;
  ReadTimeout: number;
  RequireSslCertVerify: boolean;
  RestartNext: boolean;
  readonly SessionLog: string;
  SocksHostname: string;
  SocksPassword: string;
  SocksPort: number;
  SocksUsername: string;
  SocksVersion: number;
  SoRcvBuf: number;
  SoSndBuf: number;
  Ssl: boolean;
  SslAllowedCiphers: string;
  SslProtocol: string;
  readonly SslServerCertVerified: boolean;
  SyncCreateAllLocalDirs: boolean;
  SyncedFiles: string;
  SyncMustMatch: string;
  SyncMustMatchDir: string;
  SyncMustNotMatch: string;
  SyncMustNotMatchDir: string;
  readonly SyncPreview: string;
  readonly TlsCipherSuite: string;
  TlsPinSet: string;
  readonly TlsVersion: string;
  readonly UploadTransferRate: number;
  UseEpsv: boolean;
  Username: string;
  AppendFile(localPath: string, remotePath: string): boolean;
  /** `AppendFile` as a task. `GetResultBool()` of the task gives the result. */
  AppendFileAsync(localPath: string, remotePath: string): Task;
  AppendFileFromBinaryData(remotePath: string, bytes: ArrayBufferView): boolean;
  /** `AppendFileFromBinaryData` as a task. `GetResultBool()` of the task gives the result. */
  AppendFileFromBinaryDataAsync(remotePath: string, bytes: ArrayBufferView): Task;
  AppendFileFromTextData(remotePath: string, text: string, charset: string): boolean;
  /** `AppendFileFromTextData` as a task. `GetResultBool()` of the task gives the result. */
  AppendFileFromTextDataAsync(remotePath: string, text: string, charset: string): Task;
  ChangeRemoteDir(dir: string): boolean;
  /** `ChangeRemoteDir` as a task. `GetResultBool()` of the task gives the result. */
  ChangeRemoteDirAsync(dir: string): Task;
  CheckConnection(): boolean;
  /** `CheckConnection` as a task. `GetResultBool()` of the task gives the result. */
  CheckConnectionAsync(): Task;
  ClearControlChannel(): boolean;
  /** `ClearControlChannel` as a task. `GetResultBool()` of the task gives the result. */
  ClearControlChannelAsync(): Task;
  ClearDirCache(): void;
  ClearSessionLog(): void;
  Connect(): boolean;
  /** `Connect` as a task. `GetResultBool()` of the task gives the result. */
  ConnectAsync(): Task;
  ConnectOnly(): boolean;
  /** `ConnectOnly` as a task. `GetResultBool()` of the task gives the result. */
  ConnectOnlyAsync(): Task;
  ConvertToTls(): boolean;
  /** `ConvertToTls` as a task. `GetResultBool()` of the task gives the result. */
  ConvertToTlsAsync(): Task;
  CreatePlan(localDir: string): string | null;
  /** `CreatePlan` as a task. `GetResultString()` of the task gives the result. */
  CreatePlanAsync(localDir: string): Task;
  CreateRemoteDir(dir: string): boolean;
  /** `CreateRemoteDir` as a task. `GetResultBool()` of the task gives the result. */
  CreateRemoteDirAsync(dir: string): Task;
  DeleteMatching(pattern: string): number;
  /** `DeleteMatching` as a task. `GetResultInt()` of the task gives the result. */
  DeleteMatchingAsync(pattern: string): Task;
  DeleteRemoteFile(path: string): boolean;
  /** `DeleteRemoteFile` as a task. `GetResultBool()` of the task gives the result. */
  DeleteRemoteFileAsync(path: string): Task;
  DeleteTree(): boolean;
  /** `DeleteTree` as a task. `GetResultBool()` of the task gives the result. */
  DeleteTreeAsync(): Task;
  DetermineProxyMethod(): number;
  /** `DetermineProxyMethod` as a task. `GetResultInt()` of the task gives the result. */
  DetermineProxyMethodAsync(): Task;
  DetermineSettings(): string | null;
  /** `DetermineSettings` as a task. `GetResultString()` of the task gives the result. */
  DetermineSettingsAsync(): Task;
  DirTreeXml(): string | null;
  /** `DirTreeXml` as a task. `GetResultString()` of the task gives the result. */
  DirTreeXmlAsync(): Task;
  Disconnect(): boolean;
  /** `Disconnect` as a task. `GetResultBool()` of the task gives the result. */
  DisconnectAsync(): Task;
  DownloadTree(localRoot: string): boolean;
  /** `DownloadTree` as a task. `GetResultBool()` of the task gives the result. */
  DownloadTreeAsync(localRoot: string): Task;
  Feat(): string | null;
  /** `Feat` as a task. `GetResultString()` of the task gives the result. */
  FeatAsync(): Task;
  GetCreateDt(index: number): QxDateTime | null;
  /** `GetCreateDt` as a task. `LoadTaskResult(task)` of a new `QxDateTime` takes the result. */
  GetCreateDtAsync(index: number): Task;
  GetCreateDtByName(name: string): QxDateTime | null;
  /** `GetCreateDtByName` as a task. `LoadTaskResult(task)` of a new `QxDateTime` takes the result. */
  GetCreateDtByNameAsync(name: string): Task;
  GetCreateTimeByNameStr(name: string): string | null;
  /** `GetCreateTimeByNameStr` as a task. `GetResultString()` of the task gives the result. */
  GetCreateTimeByNameStrAsync(name: string): Task;
  GetCreateTimeStr(index: number): string | null;
  /** `GetCreateTimeStr` as a task. `GetResultString()` of the task gives the result. */
  GetCreateTimeStrAsync(index: number): Task;
  GetCurrentRemoteDir(): string | null;
  /** `GetCurrentRemoteDir` as a task. `GetResultString()` of the task gives the result. */
  GetCurrentRemoteDirAsync(): Task;
  GetDirCount(): number;
  /** `GetDirCount` as a task. `GetResultInt()` of the task gives the result. */
  GetDirCountAsync(): Task;
  GetFile(remotePath: string, localPath: string): boolean;
  /** `GetFile` as a task. `GetResultBool()` of the task gives the result. */
  GetFileAsync(remotePath: string, localPath: string): Task;
  GetFileBd(remotePath: string, out: BinData): boolean;
  /** `GetFileBd` as a task. `GetResultBool()` of the task gives the result. */
  GetFileBdAsync(remotePath: string, out: BinData): Task;
  GetFilename(index: number): string | null;
  /** `GetFilename` as a task. `GetResultString()` of the task gives the result. */
  GetFilenameAsync(index: number): Task;
  GetFileSb(remotePath: string, charset: string, out: StringBuilder): boolean;
  /** `GetFileSb` as a task. `GetResultBool()` of the task gives the result. */
  GetFileSbAsync(remotePath: string, charset: string, out: StringBuilder): Task;
  GetFileToStream(remotePath: string, out: Stream): boolean;
  /** `GetFileToStream` as a task. `GetResultBool()` of the task gives the result. */
  GetFileToStreamAsync(remotePath: string, out: Stream): Task;
  GetGroup(index: number): string | null;
  /** `GetGroup` as a task. `GetResultString()` of the task gives the result. */
  GetGroupAsync(index: number): Task;
  GetIsDirectory(index: number): boolean;
  /** `GetIsDirectory` as a task. `GetResultBool()` of the task gives the result. */
  GetIsDirectoryAsync(index: number): Task;
  GetIsSymbolicLink(index: number): boolean;
  /** `GetIsSymbolicLink` as a task. `GetResultBool()` of the task gives the result. */
  GetIsSymbolicLinkAsync(index: number): Task;
  GetLastAccessDt(index: number): QxDateTime | null;
  /** `GetLastAccessDt` as a task. `LoadTaskResult(task)` of a new `QxDateTime` takes the result. */
  GetLastAccessDtAsync(index: number): Task;
  GetLastAccessDtByName(name: string): QxDateTime | null;
  /** `GetLastAccessDtByName` as a task. `LoadTaskResult(task)` of a new `QxDateTime` takes the result. */
  GetLastAccessDtByNameAsync(name: string): Task;
  GetLastAccessTimeByNameStr(name: string): string | null;
  /** `GetLastAccessTimeByNameStr` as a task. `GetResultString()` of the task gives the result. */
  GetLastAccessTimeByNameStrAsync(name: string): Task;
  GetLastAccessTimeStr(index: number): string | null;
  /** `GetLastAccessTimeStr` as a task. `GetResultString()` of the task gives the result. */
  GetLastAccessTimeStrAsync(index: number): Task;
  GetLastModDt(index: number): QxDateTime | null;
  /** `GetLastModDt` as a task. `LoadTaskResult(task)` of a new `QxDateTime` takes the result. */
  GetLastModDtAsync(index: number): Task;
  GetLastModDtByName(name: string): QxDateTime | null;
  /** `GetLastModDtByName` as a task. `LoadTaskResult(task)` of a new `QxDateTime` takes the result. */
  GetLastModDtByNameAsync(name: string): Task;
  GetLastModifiedTimeByNameStr(name: string): string | null;
  /** `GetLastModifiedTimeByNameStr` as a task. `GetResultString()` of the task gives the result. */
  GetLastModifiedTimeByNameStrAsync(name: string): Task;
  GetLastModifiedTimeStr(index: number): string | null;
  /** `GetLastModifiedTimeStr` as a task. `GetResultString()` of the task gives the result. */
  GetLastModifiedTimeStrAsync(index: number): Task;
  GetOwner(index: number): string | null;
  /** `GetOwner` as a task. `GetResultString()` of the task gives the result. */
  GetOwnerAsync(index: number): Task;
  GetPermissions(index: number): string | null;
  /** `GetPermissions` as a task. `GetResultString()` of the task gives the result. */
  GetPermissionsAsync(index: number): Task;
  GetPermType(index: number): string | null;
  /** `GetPermType` as a task. `GetResultString()` of the task gives the result. */
  GetPermTypeAsync(index: number): Task;
  GetRemoteFileBinaryData(remotePath: string): Buffer;
  /** `GetRemoteFileBinaryData` as a task. `GetResultBytes()` of the task gives the result. */
  GetRemoteFileBinaryDataAsync(remotePath: string): Task;
  GetRemoteFileTextC(remotePath: string, charset: string): string | null;
  /** `GetRemoteFileTextC` as a task. `GetResultString()` of the task gives the result. */
  GetRemoteFileTextCAsync(remotePath: string, charset: string): Task;
  GetRemoteFileTextData(remotePath: string): string | null;
  /** `GetRemoteFileTextData` as a task. `GetResultString()` of the task gives the result. */
  GetRemoteFileTextDataAsync(remotePath: string): Task;
  GetSize(index: number): number;
  /** `GetSize` as a task. `GetResultInt()` of the task gives the result. */
  GetSizeAsync(index: number): Task;
  GetSize64(index: number): number;
  GetSizeByName(name: string): number;
  /** `GetSizeByName` as a task. `GetResultInt()` of the task gives the result. */
  GetSizeByNameAsync(name: string): Task;
  GetSizeByName64(name: string): number;
  GetSizeStr(index: number): string | null;
  /** `GetSizeStr` as a task. `GetResultString()` of the task gives the result. */
  GetSizeStrAsync(index: number): Task;
  GetSizeStrByName(name: string): string | null;
  /** `GetSizeStrByName` as a task. `GetResultString()` of the task gives the result. */
  GetSizeStrByNameAsync(name: string): Task;
  GetSslServerCert(): Cert | null;
  GetTextDirListing(pattern: string): string | null;
  /** `GetTextDirListing` as a task. `GetResultString()` of the task gives the result. */
  GetTextDirListingAsync(pattern: string): Task;
  GetXmlDirListing(pattern: string): string | null;
  /** `GetXmlDirListing` as a task. `GetResultString()` of the task gives the result. */
  GetXmlDirListingAsync(pattern: string): Task;
  LargeFileUpload(localPath: string, remotePath: string, chunkSize: number): boolean;
  /** `LargeFileUpload` as a task. `GetResultBool()` of the task gives the result. */
  LargeFileUploadAsync(localPath: string, remotePath: string, chunkSize: number): Task;
  LoginAfterConnectOnly(): boolean;
  /** `LoginAfterConnectOnly` as a task. `GetResultBool()` of the task gives the result. */
  LoginAfterConnectOnlyAsync(): Task;
  MGetFiles(pattern: string, localDir: string): number;
  /** `MGetFiles` as a task. `GetResultInt()` of the task gives the result. */
  MGetFilesAsync(pattern: string, localDir: string): Task;
  MPutFiles(localPattern: string): number;
  /** `MPutFiles` as a task. `GetResultInt()` of the task gives the result. */
  MPutFilesAsync(localPattern: string): Task;
  NlstXml(pattern: string): string | null;
  /** `NlstXml` as a task. `GetResultString()` of the task gives the result. */
  NlstXmlAsync(pattern: string): Task;
  Noop(): boolean;
  /** `Noop` as a task. `GetResultBool()` of the task gives the result. */
  NoopAsync(): Task;
  PutFile(localPath: string, remotePath: string): boolean;
  /** `PutFile` as a task. `GetResultBool()` of the task gives the result. */
  PutFileAsync(localPath: string, remotePath: string): Task;
  PutFileBd(bytes: BinData, remotePath: string): boolean;
  /** `PutFileBd` as a task. `GetResultBool()` of the task gives the result. */
  PutFileBdAsync(bytes: BinData, remotePath: string): Task;
  PutFileFromBinaryData(remotePath: string, bytes: ArrayBufferView): boolean;
  /** `PutFileFromBinaryData` as a task. `GetResultBool()` of the task gives the result. */
  PutFileFromBinaryDataAsync(remotePath: string, bytes: ArrayBufferView): Task;
  PutFileFromTextData(remotePath: string, text: string, charset: string): boolean;
  /** `PutFileFromTextData` as a task. `GetResultBool()` of the task gives the result. */
  PutFileFromTextDataAsync(remotePath: string, text: string, charset: string): Task;
  PutFileSb(text: StringBuilder, charset: string, includeBom: boolean, remotePath: string): boolean;
  /** `PutFileSb` as a task. `GetResultBool()` of the task gives the result. */
  PutFileSbAsync(text: StringBuilder, charset: string, includeBom: boolean, remotePath: string): Task;
  PutPlan(plan: string, doneFile: string): boolean;
  /** `PutPlan` as a task. `GetResultBool()` of the task gives the result. */
  PutPlanAsync(plan: string, doneFile: string): Task;
  PutTree(localDir: string): boolean;
  /** `PutTree` as a task. `GetResultBool()` of the task gives the result. */
  PutTreeAsync(localDir: string): Task;
  Quote(command: string): boolean;
  /** `Quote` as a task. `GetResultBool()` of the task gives the result. */
  QuoteAsync(command: string): Task;
  RemoveRemoteDir(dir: string): boolean;
  /** `RemoveRemoteDir` as a task. `GetResultBool()` of the task gives the result. */
  RemoveRemoteDirAsync(dir: string): Task;
  RenameRemoteFile(from: string, to: string): boolean;
  /** `RenameRemoteFile` as a task. `GetResultBool()` of the task gives the result. */
  RenameRemoteFileAsync(from: string, to: string): Task;
  SendCommand(command: string): string | null;
  /** `SendCommand` as a task. `GetResultString()` of the task gives the result. */
  SendCommandAsync(command: string): Task;
  SetModeZ(): boolean;
  /** `SetModeZ` as a task. `GetResultBool()` of the task gives the result. */
  SetModeZAsync(): Task;
  SetOldestDateStr(date: string): void;
  SetOption(name: string): boolean;
  SetRemoteFileDateTimeStr(date: string, path: string): boolean;
  /** `SetRemoteFileDateTimeStr` as a task. `GetResultBool()` of the task gives the result. */
  SetRemoteFileDateTimeStrAsync(date: string, path: string): Task;
  SetRemoteFileDt(time: QxDateTime, path: string): boolean;
  /** `SetRemoteFileDt` as a task. `GetResultBool()` of the task gives the result. */
  SetRemoteFileDtAsync(time: QxDateTime, path: string): Task;
  SetSecurePassword(password: SecureString): boolean;
  SetSslCertRequirement(name: string, value: string): void;
  SetSslClientCert(cert: Cert): boolean;
  SetSslClientCertPem(pemOrPath: string, password: string): boolean;
  SetSslClientCertPfx(path: string, password: string): boolean;
  SetTypeAscii(): boolean;
  /** `SetTypeAscii` as a task. `GetResultBool()` of the task gives the result. */
  SetTypeAsciiAsync(): Task;
  SetTypeBinary(): boolean;
  /** `SetTypeBinary` as a task. `GetResultBool()` of the task gives the result. */
  SetTypeBinaryAsync(): Task;
  Site(params: string): boolean;
  /** `Site` as a task. `GetResultBool()` of the task gives the result. */
  SiteAsync(params: string): Task;
  SleepMs(ms: number): void;
  Stat(): string | null;
  /** `Stat` as a task. `GetResultString()` of the task gives the result. */
  StatAsync(): Task;
  SyncDeleteRemote(localRoot: string): boolean;
  /** `SyncDeleteRemote` as a task. `GetResultBool()` of the task gives the result. */
  SyncDeleteRemoteAsync(localRoot: string): Task;
  SyncLocalDir(localRoot: string, mode: number): boolean;
  /** `SyncLocalDir` as a task. `GetResultBool()` of the task gives the result. */
  SyncLocalDirAsync(localRoot: string, mode: number): Task;
  SyncLocalTree(localRoot: string, mode: number): boolean;
  /** `SyncLocalTree` as a task. `GetResultBool()` of the task gives the result. */
  SyncLocalTreeAsync(localRoot: string, mode: number): Task;
  SyncRemoteTree(localRoot: string, mode: number): boolean;
  /** `SyncRemoteTree` as a task. `GetResultBool()` of the task gives the result. */
  SyncRemoteTreeAsync(localRoot: string, mode: number): Task;
  SyncRemoteTree2(localRoot: string, mode: number, recurse: boolean, previewOnly: boolean): boolean;
  /** `SyncRemoteTree2` as a task. `GetResultBool()` of the task gives the result. */
  SyncRemoteTree2Async(localRoot: string, mode: number, recurse: boolean, previewOnly: boolean): Task;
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
  AbortCurrent: boolean;
  Comment: string;
  CompressionLevel: number;
  ExtraData: Buffer;
  Filename: string;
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

export class Http extends ReportingObject {
  AbortCurrent: boolean;
  Accept: string;
  AcceptCharset: string;
  AcceptLanguage: string;
  AllowGzip: boolean;
  AllowHeaderFolding: boolean;
  AuthToken: string;
  AutoAddHostHeader: boolean;
  AwsAccessKey: string;
  AwsEndpoint: string;
  AwsRegion: string;
  AwsSecretKey: string;
  AwsSignatureVersion: number;
  AwsSubResources: string;
  BandwidthThrottleDown: number;
  BandwidthThrottleUp: number;
  BasicAuth: boolean;
  ClientIpAddress: string;
  readonly ConnectFailReason: number;
  Connection: string;
  ConnectTimeout: number;
  CookieDir: string;
  DefaultFreshPeriod: number;
  DigestAuth: boolean;
  FetchFromCache: boolean;
  readonly FinalRedirectUrl: string;
  FollowRedirects: boolean;
  FreshnessAlgorithm: number;
  HeartbeatMs: number;
  IgnoreMustRevalidate: boolean;
  IgnoreNoCache: boolean;
  KeepResponseBody: boolean;
  readonly LastContentType: string;
  readonly LastHeader: string;
  readonly LastModDate: string;
  readonly LastResponseBody: string;
  readonly LastResponseHeader: string;
  readonly LastStatus: number;
  readonly LastStatusText: string;
  LMFactor: number;
  Login: string;
  LoginDomain: string;
  MaxConnections: number;
  MaxFreshPeriod: number;
  MaxResponseSize: number;
  MaxUrlLen: number;
  MimicFireFox: boolean;
  MimicIE: boolean;
  MinFreshPeriod: number;
  NegotiateAuth: boolean;
  NtlmAuth: boolean;
  NumCacheLevels: number;
  readonly NumCacheRoots: number;
  OAuth1: boolean;
  OAuthCallback: string;
  OAuthConsumerKey: string;
  OAuthConsumerSecret: string;
  OAuthRealm: string;
  OAuthSigMethod: string;
  OAuthToken: string;
  OAuthTokenSecret: string;
  OAuthVerifier: string;
  Password: string;
  PercentDoneScale: number;
  PreferIpv6: boolean;
  ProxyAuthMethod: string;
  ProxyDomain: string;
  ProxyLogin: string;
  ProxyLoginDomain: string;
  ProxyPassword: string;
  ProxyPort: number;
  ReadTimeout: number;
  RedirectVerb: string;
  Referer: string;
  RequiredContentType: string;
  RequireSslCertVerify: boolean;
  S3Ssl: boolean;
  SaveCookies: boolean;
  SendBufferSize: number;
  SendCookies: boolean;
  SessionLogFilename: string;
  SocksHostname: string;
  SocksPassword: string;
  SocksPort: number;
  SocksUsername: string;
  SocksVersion: number;
  SoRcvBuf: number;
  SoSndBuf: number;
  SslAllowedCiphers: string;
  SslProtocol: string;
  StreamResponseBodyPath: string;
  readonly TlsCipherSuite: string;
  TlsPinSet: string;
  readonly TlsVersion: string;
  UncommonOptions: string;
  UpdateCache: boolean;
  UseIEProxy: boolean;
  UserAgent: string;
  readonly WasRedirected: boolean;
  AddCacheRoot(directory: string): void;
  ClearHeaders(): void;
  ClearInMemoryCookies(): void;
  ClearUrlVars(): void;
  CloseAllConnections(): boolean;
  /** `CloseAllConnections` as a task. `GetResultBool()` of the task gives the result. */
  CloseAllConnectionsAsync(): Task;
  CreateOcspRequest(description: JsonObject, out: BinData): boolean;
  CreateTimestampRequest(hashAlgorithm: string, hash: string, policyOid: string, addNonce: boolean, requestTsaCert: boolean, out: BinData): boolean;
  DnsCacheClear(): void;
  Download(url: string, path: string): boolean;
  /** `Download` as a task. `GetResultBool()` of the task gives the result. */
  DownloadAsync(url: string, path: string): Task;
  DownloadAppend(url: string, path: string): boolean;
  /** `DownloadAppend` as a task. `GetResultBool()` of the task gives the result. */
  DownloadAppendAsync(url: string, path: string): Task;
  DownloadBd(url: string, out: BinData): boolean;
  /** `DownloadBd` as a task. `GetResultBool()` of the task gives the result. */
  DownloadBdAsync(url: string, out: BinData): Task;
  DownloadHash(url: string, hashAlgorithm: string, encoding: string): string | null;
  /** `DownloadHash` as a task. `GetResultString()` of the task gives the result. */
  DownloadHashAsync(url: string, hashAlgorithm: string, encoding: string): Task;
  DownloadSb(url: string, charset: string, out: StringBuilder): boolean;
  /** `DownloadSb` as a task. `GetResultBool()` of the task gives the result. */
  DownloadSbAsync(url: string, charset: string, out: StringBuilder): Task;
  ExtractMetaRefreshUrl(html: string): string | null;
  G_SvcOauthAccessToken(iss: string, scope: string, sub: string, numSec: number, cert: Cert): string | null;
  /** `G_SvcOauthAccessToken` as a task. `GetResultString()` of the task gives the result. */
  G_SvcOauthAccessTokenAsync(iss: string, scope: string, sub: string, numSec: number, cert: Cert): Task;
  G_SvcOauthAccessToken2(claims: Hashtable, numSec: number, cert: Cert): string | null;
  /** `G_SvcOauthAccessToken2` as a task. `GetResultString()` of the task gives the result. */
  G_SvcOauthAccessToken2Async(claims: Hashtable, numSec: number, cert: Cert): Task;
  GenTimeStamp(): string | null;
  GetCacheRoot(index: number): string | null;
  GetCookieXml(domain: string): string | null;
  GetDomain(url: string): string | null;
  GetHead(url: string): HttpResponse | null;
  /** `GetHead` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  GetHeadAsync(url: string): Task;
  GetRequestHeader(name: string): string | null;
  GetServerSslCert(host: string, port: number): Cert | null;
  /** `GetServerSslCert` as a task. `LoadTaskResult(task)` of a new `Cert` takes the result. */
  GetServerSslCertAsync(host: string, port: number): Task;
  GetUrlPath(url: string): string | null;
  HasRequestHeader(name: string): boolean;
  ParseOcspReply(reply: BinData, out: JsonObject): number;
  PBinary(verb: string, url: string, body: ArrayBufferView, contentType: string, md5: boolean, gzip: boolean): HttpResponse | null;
  /** `PBinary` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  PBinaryAsync(verb: string, url: string, body: ArrayBufferView, contentType: string, md5: boolean, gzip: boolean): Task;
  PBinaryBd(verb: string, url: string, body: BinData, contentType: string, md5: boolean, gzip: boolean): HttpResponse | null;
  /** `PBinaryBd` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  PBinaryBdAsync(verb: string, url: string, body: BinData, contentType: string, md5: boolean, gzip: boolean): Task;
  PostBinary(url: string, body: ArrayBufferView, contentType: string, md5: boolean, gzip: boolean): string | null;
  /** `PostBinary` as a task. `GetResultString()` of the task gives the result. */
  PostBinaryAsync(url: string, body: ArrayBufferView, contentType: string, md5: boolean, gzip: boolean): Task;
  PostJson(url: string, json: string): HttpResponse | null;
  /** `PostJson` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  PostJsonAsync(url: string, json: string): Task;
  PostJson2(url: string, contentType: string, json: string): HttpResponse | null;
  /** `PostJson2` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  PostJson2Async(url: string, contentType: string, json: string): Task;
  PostJson3(url: string, contentType: string, json: JsonObject): HttpResponse | null;
  /** `PostJson3` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  PostJson3Async(url: string, contentType: string, json: JsonObject): Task;
  PostUrlEncoded(url: string, request: HttpRequest): HttpResponse | null;
  /** `PostUrlEncoded` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  PostUrlEncodedAsync(url: string, request: HttpRequest): Task;
  PostXml(url: string, xml: string, charset: string): HttpResponse | null;
  /** `PostXml` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  PostXmlAsync(url: string, xml: string, charset: string): Task;
  PText(verb: string, url: string, text: string, charset: string, contentType: string, md5: boolean, gzip: boolean): HttpResponse | null;
  /** `PText` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  PTextAsync(verb: string, url: string, text: string, charset: string, contentType: string, md5: boolean, gzip: boolean): Task;
  PTextSb(verb: string, url: string, text: StringBuilder, charset: string, contentType: string, md5: boolean, gzip: boolean): HttpResponse | null;
  /** `PTextSb` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  PTextSbAsync(verb: string, url: string, text: StringBuilder, charset: string, contentType: string, md5: boolean, gzip: boolean): Task;
  PutBinary(url: string, body: ArrayBufferView, contentType: string, md5: boolean, gzip: boolean): string | null;
  /** `PutBinary` as a task. `GetResultString()` of the task gives the result. */
  PutBinaryAsync(url: string, body: ArrayBufferView, contentType: string, md5: boolean, gzip: boolean): Task;
  PutText(url: string, text: string, charset: string, contentType: string, md5: boolean, gzip: boolean): string | null;
  /** `PutText` as a task. `GetResultString()` of the task gives the result. */
  PutTextAsync(url: string, text: string, charset: string, contentType: string, md5: boolean, gzip: boolean): Task;
  QuickDeleteStr(url: string): string | null;
  /** `QuickDeleteStr` as a task. `GetResultString()` of the task gives the result. */
  QuickDeleteStrAsync(url: string): Task;
  QuickGet(url: string): Buffer;
  /** `QuickGet` as a task. `GetResultBytes()` of the task gives the result. */
  QuickGetAsync(url: string): Task;
  QuickGetBd(url: string, out: BinData): boolean;
  /** `QuickGetBd` as a task. `GetResultBool()` of the task gives the result. */
  QuickGetBdAsync(url: string, out: BinData): Task;
  QuickGetObj(url: string): HttpResponse | null;
  /** `QuickGetObj` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  QuickGetObjAsync(url: string): Task;
  QuickGetSb(url: string, out: StringBuilder): boolean;
  /** `QuickGetSb` as a task. `GetResultBool()` of the task gives the result. */
  QuickGetSbAsync(url: string, out: StringBuilder): Task;
  QuickGetStr(url: string): string | null;
  /** `QuickGetStr` as a task. `GetResultString()` of the task gives the result. */
  QuickGetStrAsync(url: string): Task;
  QuickPutStr(url: string): string | null;
  /** `QuickPutStr` as a task. `GetResultString()` of the task gives the result. */
  QuickPutStrAsync(url: string): Task;
  QuickRequest(verb: string, url: string): HttpResponse | null;
  /** `QuickRequest` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  QuickRequestAsync(verb: string, url: string): Task;
  RemoveRequestHeader(name: string): void;
  RenderGet(url: string): string | null;
  ResumeDownload(url: string, path: string): boolean;
  /** `ResumeDownload` as a task. `GetResultBool()` of the task gives the result. */
  ResumeDownloadAsync(url: string, path: string): Task;
  ResumeDownloadBd(url: string, out: BinData): boolean;
  /** `ResumeDownloadBd` as a task. `GetResultBool()` of the task gives the result. */
  ResumeDownloadBdAsync(url: string, out: BinData): Task;
  S3_CreateBucket(bucket: string): boolean;
  /** `S3_CreateBucket` as a task. `GetResultBool()` of the task gives the result. */
  S3_CreateBucketAsync(bucket: string): Task;
  S3_DeleteBucket(bucket: string): boolean;
  /** `S3_DeleteBucket` as a task. `GetResultBool()` of the task gives the result. */
  S3_DeleteBucketAsync(bucket: string): Task;
  S3_DeleteMultipleObjects(bucket: string, names: StringArray): HttpResponse | null;
  /** `S3_DeleteMultipleObjects` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  S3_DeleteMultipleObjectsAsync(bucket: string, names: StringArray): Task;
  S3_DeleteObject(bucket: string, name: string): boolean;
  /** `S3_DeleteObject` as a task. `GetResultBool()` of the task gives the result. */
  S3_DeleteObjectAsync(bucket: string, name: string): Task;
  S3_DownloadBd(bucket: string, name: string, out: BinData): boolean;
  /** `S3_DownloadBd` as a task. `GetResultBool()` of the task gives the result. */
  S3_DownloadBdAsync(bucket: string, name: string, out: BinData): Task;
  S3_DownloadBytes(bucket: string, name: string): Buffer;
  /** `S3_DownloadBytes` as a task. `GetResultBytes()` of the task gives the result. */
  S3_DownloadBytesAsync(bucket: string, name: string): Task;
  S3_DownloadFile(bucket: string, name: string, path: string): boolean;
  /** `S3_DownloadFile` as a task. `GetResultBool()` of the task gives the result. */
  S3_DownloadFileAsync(bucket: string, name: string, path: string): Task;
  S3_DownloadString(bucket: string, name: string, charset: string): string | null;
  /** `S3_DownloadString` as a task. `GetResultString()` of the task gives the result. */
  S3_DownloadStringAsync(bucket: string, name: string, charset: string): Task;
  S3_FileExists(bucket: string, name: string): number;
  /** `S3_FileExists` as a task. `GetResultInt()` of the task gives the result. */
  S3_FileExistsAsync(bucket: string, name: string): Task;
  S3_GenerateUrl(bucket: string, path: string, expires: QxDateTime): string | null;
  S3_GenerateUrlV4(useHttps: boolean, bucket: string, path: string, numSeconds: number, service: string): string | null;
  S3_ListBucketObjects(bucketAndQuery: string): string | null;
  /** `S3_ListBucketObjects` as a task. `GetResultString()` of the task gives the result. */
  S3_ListBucketObjectsAsync(bucketAndQuery: string): Task;
  S3_ListBuckets(): string | null;
  /** `S3_ListBuckets` as a task. `GetResultString()` of the task gives the result. */
  S3_ListBucketsAsync(): Task;
  S3_UploadBd(bytes: BinData, contentType: string, bucket: string, name: string): boolean;
  /** `S3_UploadBd` as a task. `GetResultBool()` of the task gives the result. */
  S3_UploadBdAsync(bytes: BinData, contentType: string, bucket: string, name: string): Task;
  S3_UploadBytes(bytes: ArrayBufferView, contentType: string, bucket: string, name: string): boolean;
  /** `S3_UploadBytes` as a task. `GetResultBool()` of the task gives the result. */
  S3_UploadBytesAsync(bytes: ArrayBufferView, contentType: string, bucket: string, name: string): Task;
  S3_UploadFile(path: string, contentType: string, bucket: string, name: string): boolean;
  /** `S3_UploadFile` as a task. `GetResultBool()` of the task gives the result. */
  S3_UploadFileAsync(path: string, contentType: string, bucket: string, name: string): Task;
  S3_UploadString(text: string, charset: string, contentType: string, bucket: string, name: string): boolean;
  /** `S3_UploadString` as a task. `GetResultBool()` of the task gives the result. */
  S3_UploadStringAsync(text: string, charset: string, contentType: string, bucket: string, name: string): Task;
  SetCookieXml(domain: string, xml: string): boolean;
  SetOAuthRsaKey(key: PrivateKey): boolean;
  SetRequestHeader(name: string, value: string): void;
  SetSecurePassword(password: SecureString): boolean;
  SetSslClientCert(cert: Cert): boolean;
  SetSslClientCertPem(pemOrPath: string, password: string): boolean;
  SetSslClientCertPfx(path: string, password: string): boolean;
  SetUrlVar(name: string, value: string): boolean;
  SharePointOnlineAuth(siteUrl: string, login: string, password: SecureString, extraInfo: object): boolean;
  /** `SharePointOnlineAuth` as a task. `GetResultBool()` of the task gives the result. */
  SharePointOnlineAuthAsync(siteUrl: string, login: string, password: SecureString, extraInfo: object): Task;
  SleepMs(ms: number): void;
  SynchronousRequest(domain: string, port: number, ssl: boolean, request: HttpRequest): HttpResponse | null;
  /** `SynchronousRequest` as a task. `LoadTaskResult(task)` of a new `HttpResponse` takes the result. */
  SynchronousRequestAsync(domain: string, port: number, ssl: boolean, request: HttpRequest): Task;
  UrlDecode(text: string): string | null;
  UrlEncode(text: string): string | null;
  VerifyTimestampReply(reply: BinData, tsaCert: Cert): number;
  XmlRpc(url: string, xml: string): string | null;
  /** `XmlRpc` as a task. `GetResultString()` of the task gives the result. */
  XmlRpcAsync(url: string, xml: string): Task;
  XmlRpcPut(url: string, xml: string): string | null;
  /** `XmlRpcPut` as a task. `GetResultString()` of the task gives the result. */
  XmlRpcPutAsync(url: string, xml: string): Task;
}

export class HttpRequest extends LoggingObject {
  Boundary: string;
  Charset: string;
  ContentType: string;
  EntireHeader: string;
  HttpVerb: string;
  HttpVersion: string;
  readonly NumHeaderFields: number;
  readonly NumParams: number;
  Path: string;
  SendCharset: boolean;
  AddBdForUpload(name: string, fileName: string, bytes: BinData, contentType: string): boolean;
  AddBytesForUpload(name: string, fileName: string, bytes: ArrayBufferView): boolean;
  AddBytesForUpload2(name: string, fileName: string, bytes: ArrayBufferView, contentType: string): boolean;
  AddFileForUpload(name: string, path: string): boolean;
  AddFileForUpload2(name: string, path: string, contentType: string): boolean;
  AddHeader(name: string, value: string): void;
  AddMwsSignature(domain: string, secretKey: string): boolean;
  AddParam(name: string, value: string): void;
  AddStringForUpload(name: string, fileName: string, text: string, charset: string): boolean;
  AddStringForUpload2(name: string, fileName: string, text: string, charset: string, contentType: string): boolean;
  AddSubHeader(index: number, name: string, value: string): boolean;
  GenerateRequestFile(path: string): boolean;
  GenerateRequestText(): string | null;
  GetHeaderField(name: string): string | null;
  GetHeaderName(index: number): string | null;
  GetHeaderValue(index: number): string | null;
  GetParam(name: string): string | null;
  GetParamName(index: number): string | null;
  GetParamValue(index: number): string | null;
  GetUrlEncodedParams(): string | null;
  LoadBodyFromBd(bytes: BinData): boolean;
  LoadBodyFromBytes(bytes: ArrayBufferView): boolean;
  LoadBodyFromFile(path: string): boolean;
  LoadBodyFromSb(text: StringBuilder, charset: string): boolean;
  LoadBodyFromString(text: string, charset: string): boolean;
  RemoveAllParams(): void;
  RemoveHeader(name: string): boolean;
  RemoveParam(name: string): void;
  SetFromUrl(url: string): void;
  StreamBodyFromFile(path: string): boolean;
  StreamChunkFromFile(path: string, offset: string, numBytes: string): boolean;
}

export class HttpResponse extends LoggingObject {
  readonly Body: Buffer;
  readonly BodyQP: string;
  readonly BodyStr: string;
  readonly Charset: string;
  readonly ContentLength: number;
  readonly DateStr: string;
  readonly Domain: string;
  readonly FinalRedirectUrl: string;
  readonly FullMime: string;
  readonly Header: string;
  readonly NumCookies: number;
  readonly NumHeaderFields: number;
  readonly StatusCode: number;
  readonly StatusLine: string;
  readonly StatusText: string;
  GetBodyBd(out: BinData): boolean;
  GetBodySb(out: StringBuilder): boolean;
  GetCookieDomain(index: number): string | null;
  GetCookieExpiresStr(index: number): string | null;
  GetCookieName(index: number): string | null;
  GetCookiePath(index: number): string | null;
  GetCookieValue(index: number): string | null;
  GetHeaderField(name: string): string | null;
  GetHeaderFieldAttr(field: string, attribute: string): string | null;
  GetHeaderName(index: number): string | null;
  GetHeaderValue(index: number): string | null;
  /** Takes over the object that a finished task has made; `LastMethodSuccess` stays false. */
  LoadTaskResult(task: Task): void;
  SaveBodyBinary(path: string): boolean;
  SaveBodyText(crlf: boolean, path: string): boolean;
  UrlEncParamValue(encodedParams: string, name: string): string | null;
}

export class Imap extends ReportingObject {
  AbortCurrent: boolean;
  AppendSeen: boolean;
  readonly AppendUid: number;
  AuthMethod: string;
  AuthzId: string;
  AutoDownloadAttachments: boolean;
  AutoFix: boolean;
  ClientIpAddress: string;
  readonly ConnectedToHost: string;
  ConnectTimeout: number;
  Domain: string;
  HeartbeatMs: number;
  HttpProxyAuthMethod: string;
  HttpProxyDomain: string;
  HttpProxyHostname: string;
  HttpProxyPassword: string;
  HttpProxyPort: number;
  HttpProxyUsername: string;
  KeepSessionLog: boolean;
  readonly LastAppendedMime: string;
  readonly LastCommand: string;
  readonly LastIntermediateResponse: string;
  readonly LastResponse: string;
  readonly LastResponseCode: string;
  readonly LoggedInUser: string;
  readonly NumMessages: number;
  PeekMode: boolean;
  PercentDoneScale: number;
  Port: number;
  PreferIpv6: boolean;
  ReadTimeout: number;
  RequireSslCertVerify: boolean;
  SearchCharset: string;
  readonly SelectedMailbox: string;
  SendBufferSize: number;
  SeparatorChar: string;
  readonly SessionLog: string;
  SocksHostname: string;
  SocksPassword: string;
  SocksPort: number;
  SocksUsername: string;
  SocksVersion: number;
  SoRcvBuf: number;
  SoSndBuf: number;
  Ssl: boolean;
  SslAllowedCiphers: string;
  SslProtocol: string;
  readonly SslServerCertVerified: boolean;
  StartTls: boolean;
  readonly TlsCipherSuite: string;
  TlsPinSet: string;
  readonly TlsVersion: string;
  readonly UidNext: number;
  readonly UidValidity: number;
  AddPfxSourceData(pfx: ArrayBufferView, password: string): boolean;
  AddPfxSourceFile(path: string, password: string): boolean;
  AppendMail(mailbox: string, email: Email): boolean;
  /** `AppendMail` as a task. `GetResultBool()` of the task gives the result. */
  AppendMailAsync(mailbox: string, email: Email): Task;
  AppendMime(mailbox: string, mime: string): boolean;
  /** `AppendMime` as a task. `GetResultBool()` of the task gives the result. */
  AppendMimeAsync(mailbox: string, mime: string): Task;
  AppendMimeWithDateStr(mailbox: string, mime: string, date: string): boolean;
  /** `AppendMimeWithDateStr` as a task. `GetResultBool()` of the task gives the result. */
  AppendMimeWithDateStrAsync(mailbox: string, mime: string, date: string): Task;
  AppendMimeWithFlags(mailbox: string, mime: string, seen: boolean, flagged: boolean, answered: boolean, draft: boolean): boolean;
  /** `AppendMimeWithFlags` as a task. `GetResultBool()` of the task gives the result. */
  AppendMimeWithFlagsAsync(mailbox: string, mime: string, seen: boolean, flagged: boolean, answered: boolean, draft: boolean): Task;
  AppendMimeWithFlagsSb(mailbox: string, mime: StringBuilder, seen: boolean, flagged: boolean, answered: boolean, draft: boolean): boolean;
  /** `AppendMimeWithFlagsSb` as a task. `GetResultBool()` of the task gives the result. */
  AppendMimeWithFlagsSbAsync(mailbox: string, mime: StringBuilder, seen: boolean, flagged: boolean, answered: boolean, draft: boolean): Task;
  Capability(): string | null;
  /** `Capability` as a task. `GetResultString()` of the task gives the result. */
  CapabilityAsync(): Task;
  CheckConnection(): boolean;
  CheckForNewEmail(): MessageSet | null;
  /** `CheckForNewEmail` as a task. `LoadTaskResult(task)` of a new `MessageSet` takes the result. */
  CheckForNewEmailAsync(): Task;
  ClearSessionLog(): void;
  CloseMailbox(mailbox: string): boolean;
  /** `CloseMailbox` as a task. `GetResultBool()` of the task gives the result. */
  CloseMailboxAsync(mailbox: string): Task;
  Connect(host: string): boolean;
  /** `Connect` as a task. `GetResultBool()` of the task gives the result. */
  ConnectAsync(host: string): Task;
  Copy(msgId: number, bUid: boolean, mailbox: string): boolean;
  /** `Copy` as a task. `GetResultBool()` of the task gives the result. */
  CopyAsync(msgId: number, bUid: boolean, mailbox: string): Task;
  CopyMultiple(messages: MessageSet, mailbox: string): boolean;
  /** `CopyMultiple` as a task. `GetResultBool()` of the task gives the result. */
  CopyMultipleAsync(messages: MessageSet, mailbox: string): Task;
  CopySequence(startSeqNum: number, count: number, mailbox: string): boolean;
  /** `CopySequence` as a task. `GetResultBool()` of the task gives the result. */
  CopySequenceAsync(startSeqNum: number, count: number, mailbox: string): Task;
  CreateMailbox(mailbox: string): boolean;
  /** `CreateMailbox` as a task. `GetResultBool()` of the task gives the result. */
  CreateMailboxAsync(mailbox: string): Task;
  DeleteMailbox(mailbox: string): boolean;
  /** `DeleteMailbox` as a task. `GetResultBool()` of the task gives the result. */
  DeleteMailboxAsync(mailbox: string): Task;
  Disconnect(): boolean;
  /** `Disconnect` as a task. `GetResultBool()` of the task gives the result. */
  DisconnectAsync(): Task;
  ExamineMailbox(mailbox: string): boolean;
  /** `ExamineMailbox` as a task. `GetResultBool()` of the task gives the result. */
  ExamineMailboxAsync(mailbox: string): Task;
  Expunge(): boolean;
  /** `Expunge` as a task. `GetResultBool()` of the task gives the result. */
  ExpungeAsync(): Task;
  ExpungeAndClose(): boolean;
  /** `ExpungeAndClose` as a task. `GetResultBool()` of the task gives the result. */
  ExpungeAndCloseAsync(): Task;
  FetchAttachment(email: Email, index: number, saveToPath: string): boolean;
  /** `FetchAttachment` as a task. `GetResultBool()` of the task gives the result. */
  FetchAttachmentAsync(email: Email, index: number, saveToPath: string): Task;
  FetchAttachmentBd(email: Email, index: number, out: BinData): boolean;
  /** `FetchAttachmentBd` as a task. `GetResultBool()` of the task gives the result. */
  FetchAttachmentBdAsync(email: Email, index: number, out: BinData): Task;
  FetchAttachmentBytes(email: Email, index: number): Buffer;
  /** `FetchAttachmentBytes` as a task. `GetResultBytes()` of the task gives the result. */
  FetchAttachmentBytesAsync(email: Email, index: number): Task;
  FetchAttachmentSb(email: Email, index: number, charset: string, out: StringBuilder): boolean;
  /** `FetchAttachmentSb` as a task. `GetResultBool()` of the task gives the result. */
  FetchAttachmentSbAsync(email: Email, index: number, charset: string, out: StringBuilder): Task;
  FetchAttachmentString(email: Email, index: number, charset: string): string | null;
  /** `FetchAttachmentString` as a task. `GetResultString()` of the task gives the result. */
  FetchAttachmentStringAsync(email: Email, index: number, charset: string): Task;
  FetchBundle(messages: MessageSet): EmailBundle | null;
  /** `FetchBundle` as a task. `LoadTaskResult(task)` of a new `EmailBundle` takes the result. */
  FetchBundleAsync(messages: MessageSet): Task;
  FetchBundleAsMime(messages: MessageSet): StringArray | null;
  /** `FetchBundleAsMime` as a task. `LoadTaskResult(task)` of a new `StringArray` takes the result. */
  FetchBundleAsMimeAsync(messages: MessageSet): Task;
  FetchChunk(startSeqNum: number, count: number, failed: MessageSet, fetched: MessageSet): EmailBundle | null;
  /** `FetchChunk` as a task. `LoadTaskResult(task)` of a new `EmailBundle` takes the result. */
  FetchChunkAsync(startSeqNum: number, count: number, failed: MessageSet, fetched: MessageSet): Task;
  FetchFlags(msgId: number, bUid: boolean): string | null;
  /** `FetchFlags` as a task. `GetResultString()` of the task gives the result. */
  FetchFlagsAsync(msgId: number, bUid: boolean): Task;
  FetchHeaders(messages: MessageSet): EmailBundle | null;
  /** `FetchHeaders` as a task. `LoadTaskResult(task)` of a new `EmailBundle` takes the result. */
  FetchHeadersAsync(messages: MessageSet): Task;
  FetchSequence(startSeqNum: number, count: number): EmailBundle | null;
  /** `FetchSequence` as a task. `LoadTaskResult(task)` of a new `EmailBundle` takes the result. */
  FetchSequenceAsync(startSeqNum: number, count: number): Task;
  FetchSequenceAsMime(startSeqNum: number, count: number): StringArray | null;
  /** `FetchSequenceAsMime` as a task. `LoadTaskResult(task)` of a new `StringArray` takes the result. */
  FetchSequenceAsMimeAsync(startSeqNum: number, count: number): Task;
  FetchSequenceHeaders(startSeqNum: number, count: number): EmailBundle | null;
  /** `FetchSequenceHeaders` as a task. `LoadTaskResult(task)` of a new `EmailBundle` takes the result. */
  FetchSequenceHeadersAsync(startSeqNum: number, count: number): Task;
  FetchSingle(msgId: number, bUid: boolean): Email | null;
  /** `FetchSingle` as a task. `LoadTaskResult(task)` of a new `Email` takes the result. */
  FetchSingleAsync(msgId: number, bUid: boolean): Task;
  FetchSingleAsMime(msgId: number, bUid: boolean): string | null;
  /** `FetchSingleAsMime` as a task. `GetResultString()` of the task gives the result. */
  FetchSingleAsMimeAsync(msgId: number, bUid: boolean): Task;
  FetchSingleAsMimeSb(msgId: number, bUid: boolean, out: StringBuilder): boolean;
  /** `FetchSingleAsMimeSb` as a task. `GetResultBool()` of the task gives the result. */
  FetchSingleAsMimeSbAsync(msgId: number, bUid: boolean, out: StringBuilder): Task;
  FetchSingleBd(msgId: number, bUid: boolean, out: BinData): boolean;
  /** `FetchSingleBd` as a task. `GetResultBool()` of the task gives the result. */
  FetchSingleBdAsync(msgId: number, bUid: boolean, out: BinData): Task;
  FetchSingleHeader(msgId: number, bUid: boolean): Email | null;
  /** `FetchSingleHeader` as a task. `LoadTaskResult(task)` of a new `Email` takes the result. */
  FetchSingleHeaderAsync(msgId: number, bUid: boolean): Task;
  FetchSingleHeaderAsMime(msgId: number, bUid: boolean): string | null;
  /** `FetchSingleHeaderAsMime` as a task. `GetResultString()` of the task gives the result. */
  FetchSingleHeaderAsMimeAsync(msgId: number, bUid: boolean): Task;
  GetAllUids(): MessageSet | null;
  /** `GetAllUids` as a task. `LoadTaskResult(task)` of a new `MessageSet` takes the result. */
  GetAllUidsAsync(): Task;
  GetMailAttachFilename(email: Email, index: number): string | null;
  GetMailAttachSize(email: Email, index: number): number;
  GetMailboxStatus(mailbox: string): string | null;
  /** `GetMailboxStatus` as a task. `GetResultString()` of the task gives the result. */
  GetMailboxStatusAsync(mailbox: string): Task;
  GetMailFlag(email: Email, flag: string): number;
  GetMailNumAttach(email: Email): number;
  GetMailSize(email: Email): number;
  GetQuota(quotaRoot: string): string | null;
  /** `GetQuota` as a task. `GetResultString()` of the task gives the result. */
  GetQuotaAsync(quotaRoot: string): Task;
  GetQuotaRoot(mailbox: string): string | null;
  /** `GetQuotaRoot` as a task. `GetResultString()` of the task gives the result. */
  GetQuotaRootAsync(mailbox: string): Task;
  GetSslServerCert(): Cert | null;
  HasCapability(name: string, capabilityResponse: string): boolean;
  IdleCheck(timeoutMs: number): string | null;
  /** `IdleCheck` as a task. `GetResultString()` of the task gives the result. */
  IdleCheckAsync(timeoutMs: number): Task;
  IdleDone(): boolean;
  /** `IdleDone` as a task. `GetResultBool()` of the task gives the result. */
  IdleDoneAsync(): Task;
  IdleStart(): boolean;
  /** `IdleStart` as a task. `GetResultBool()` of the task gives the result. */
  IdleStartAsync(): Task;
  IsConnected(): boolean;
  IsLoggedIn(): boolean;
  ListMailboxes(reference: string, pattern: string): Mailboxes | null;
  /** `ListMailboxes` as a task. `LoadTaskResult(task)` of a new `Mailboxes` takes the result. */
  ListMailboxesAsync(reference: string, pattern: string): Task;
  ListSubscribed(reference: string, pattern: string): Mailboxes | null;
  /** `ListSubscribed` as a task. `LoadTaskResult(task)` of a new `Mailboxes` takes the result. */
  ListSubscribedAsync(reference: string, pattern: string): Task;
  Login(login: string, password: string): boolean;
  /** `Login` as a task. `GetResultBool()` of the task gives the result. */
  LoginAsync(login: string, password: string): Task;
  LoginSecure(login: SecureString, password: SecureString): boolean;
  /** `LoginSecure` as a task. `GetResultBool()` of the task gives the result. */
  LoginSecureAsync(login: SecureString, password: SecureString): Task;
  Logout(): boolean;
  /** `Logout` as a task. `GetResultBool()` of the task gives the result. */
  LogoutAsync(): Task;
  MoveMessages(messages: MessageSet, mailbox: string): boolean;
  /** `MoveMessages` as a task. `GetResultBool()` of the task gives the result. */
  MoveMessagesAsync(messages: MessageSet, mailbox: string): Task;
  Noop(): boolean;
  /** `Noop` as a task. `GetResultBool()` of the task gives the result. */
  NoopAsync(): Task;
  RefetchMailFlags(email: Email): boolean;
  /** `RefetchMailFlags` as a task. `GetResultBool()` of the task gives the result. */
  RefetchMailFlagsAsync(email: Email): Task;
  RenameMailbox(from: string, to: string): boolean;
  /** `RenameMailbox` as a task. `GetResultBool()` of the task gives the result. */
  RenameMailboxAsync(from: string, to: string): Task;
  Search(criteria: string, bUid: boolean): MessageSet | null;
  /** `Search` as a task. `LoadTaskResult(task)` of a new `MessageSet` takes the result. */
  SearchAsync(criteria: string, bUid: boolean): Task;
  SelectMailbox(mailbox: string): boolean;
  /** `SelectMailbox` as a task. `GetResultBool()` of the task gives the result. */
  SelectMailboxAsync(mailbox: string): Task;
  SendRawCommand(command: string): string | null;
  /** `SendRawCommand` as a task. `GetResultString()` of the task gives the result. */
  SendRawCommandAsync(command: string): Task;
  SendRawCommandB(command: string): Buffer;
  /** `SendRawCommandB` as a task. `GetResultBytes()` of the task gives the result. */
  SendRawCommandBAsync(command: string): Task;
  SendRawCommandC(command: ArrayBufferView): Buffer;
  /** `SendRawCommandC` as a task. `GetResultBytes()` of the task gives the result. */
  SendRawCommandCAsync(command: ArrayBufferView): Task;
  SetDecryptCert(cert: Cert): boolean;
  SetDecryptCert2(cert: Cert, key: PrivateKey): boolean;
  SetFlag(msgId: number, bUid: boolean, flag: string, value: number): boolean;
  /** `SetFlag` as a task. `GetResultBool()` of the task gives the result. */
  SetFlagAsync(msgId: number, bUid: boolean, flag: string, value: number): Task;
  SetFlags(messages: MessageSet, flag: string, value: number): boolean;
  /** `SetFlags` as a task. `GetResultBool()` of the task gives the result. */
  SetFlagsAsync(messages: MessageSet, flag: string, value: number): Task;
  SetMailFlag(email: Email, flag: string, value: number): boolean;
  /** `SetMailFlag` as a task. `GetResultBool()` of the task gives the result. */
  SetMailFlagAsync(email: Email, flag: string, value: number): Task;
  SetQuota(quotaRoot: string, resource: string, limit: number): boolean;
  /** `SetQuota` as a task. `GetResultBool()` of the task gives the result. */
  SetQuotaAsync(quotaRoot: string, resource: string, limit: number): Task;
  SetSslClientCert(cert: Cert): boolean;
  SetSslClientCertPem(pemOrPath: string, password: string): boolean;
  SetSslClientCertPfx(path: string, password: string): boolean;
  Sort(sortCriteria: string, charset: string, searchCriteria: string, bUid: boolean): MessageSet | null;
  /** `Sort` as a task. `LoadTaskResult(task)` of a new `MessageSet` takes the result. */
  SortAsync(sortCriteria: string, charset: string, searchCriteria: string, bUid: boolean): Task;
  SshAuthenticatePk(login: string, key: SshKey): boolean;
  /** `SshAuthenticatePk` as a task. `GetResultBool()` of the task gives the result. */
  SshAuthenticatePkAsync(login: string, key: SshKey): Task;
  SshAuthenticatePw(login: string, password: string): boolean;
  /** `SshAuthenticatePw` as a task. `GetResultBool()` of the task gives the result. */
  SshAuthenticatePwAsync(login: string, password: string): Task;
  SshCloseTunnel(): boolean;
  /** `SshCloseTunnel` as a task. `GetResultBool()` of the task gives the result. */
  SshCloseTunnelAsync(): Task;
  SshOpenTunnel(host: string, port: number): boolean;
  /** `SshOpenTunnel` as a task. `GetResultBool()` of the task gives the result. */
  SshOpenTunnelAsync(host: string, port: number): Task;
  StoreFlags(msgId: number, bUid: boolean, flags: string, value: number): boolean;
  /** `StoreFlags` as a task. `GetResultBool()` of the task gives the result. */
  StoreFlagsAsync(msgId: number, bUid: boolean, flags: string, value: number): Task;
  Subscribe(mailbox: string): boolean;
  /** `Subscribe` as a task. `GetResultBool()` of the task gives the result. */
  SubscribeAsync(mailbox: string): Task;
  ThreadCmd(algorithm: string, charset: string, searchCriteria: string, bUid: boolean): JsonObject | null;
  /** `ThreadCmd` as a task. */
  ThreadCmdAsync(algorithm: string, charset: string, searchCriteria: string, bUid: boolean): Task;
  Unsubscribe(mailbox: string): boolean;
  /** `Unsubscribe` as a task. `GetResultBool()` of the task gives the result. */
  UnsubscribeAsync(mailbox: string): Task;
  UseCertVault(vault: XmlCertVault): boolean;
  UseSsh(ssh: Ssh): boolean;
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

export class MailMan extends ReportingObject {
  AbortCurrent: boolean;
  AllOrNone: boolean;
  AutoFix: boolean;
  AutoGenMessageId: boolean;
  AutoSmtpRset: boolean;
  AutoUnwrapSecurity: boolean;
  ClientIpAddress: string;
  readonly ConnectFailReason: number;
  ConnectTimeout: number;
  DsnEnvid: string;
  DsnNotify: string;
  DsnRet: string;
  EmbedCertChain: boolean;
  Filter: string;
  HeartbeatMs: number;
  HeloHostname: string;
  HttpProxyAuthMethod: string;
  HttpProxyDomain: string;
  HttpProxyHostname: string;
  HttpProxyPassword: string;
  HttpProxyPort: number;
  HttpProxyUsername: string;
  ImmediateDelete: boolean;
  IncludeRootCert: boolean;
  readonly IsPop3Connected: boolean;
  readonly IsSmtpConnected: boolean;
  readonly LastSmtpStatus: number;
  LogMailReceivedFilename: string;
  LogMailSentFilename: string;
  MailHost: string;
  MailPort: number;
  MaxCount: number;
  OAuth2AccessToken: string;
  OpaqueSigning: boolean;
  P7mEncryptAttachFilename: string;
  P7mSigAttachFilename: string;
  P7sSigAttachFilename: string;
  PercentDoneScale: number;
  readonly Pop3SessionId: number;
  readonly Pop3SessionLog: string;
  Pop3SPA: boolean;
  readonly Pop3SslServerCertVerified: boolean;
  Pop3Stls: boolean;
  PopPassword: string;
  PopPasswordBase64: string;
  PopSsl: boolean;
  PopUsername: string;
  PreferIpv6: boolean;
  ReadTimeout: number;
  RequireSslCertVerify: boolean;
  ResetDateOnLoad: boolean;
  SendBufferSize: number;
  SendIndividual: boolean;
  SizeLimit: number;
  SmtpAuthMethod: string;
  readonly SmtpFailReason: string;
  SmtpHost: string;
  SmtpLoginDomain: string;
  SmtpPassword: string;
  SmtpPipelining: boolean;
  SmtpPort: number;
  readonly SmtpSessionLog: string;
  SmtpSsl: boolean;
  readonly SmtpSslServerCertVerified: boolean;
  SmtpUsername: string;
  SocksHostname: string;
  SocksPassword: string;
  SocksPort: number;
  SocksUsername: string;
  SocksVersion: number;
  SoRcvBuf: number;
  SoSndBuf: number;
  SslAllowedCiphers: string;
  SslProtocol: string;
  StartTLS: boolean;
  StartTLSifPossible: boolean;
  readonly TlsCipherSuite: string;
  TlsPinSet: string;
  readonly TlsVersion: string;
  UseApop: boolean;
  AddPfxSourceData(pfx: ArrayBufferView, password: string): boolean;
  AddPfxSourceFile(path: string, password: string): boolean;
  CheckMail(): number;
  /** `CheckMail` as a task. `GetResultInt()` of the task gives the result. */
  CheckMailAsync(): Task;
  ClearBadEmailAddresses(): void;
  ClearPop3SessionLog(): void;
  ClearSmtpSessionLog(): void;
  CloseSmtpConnection(): boolean;
  /** `CloseSmtpConnection` as a task. `GetResultBool()` of the task gives the result. */
  CloseSmtpConnectionAsync(): Task;
  CopyMail(): EmailBundle | null;
  /** `CopyMail` as a task. `LoadTaskResult(task)` of a new `EmailBundle` takes the result. */
  CopyMailAsync(): Task;
  DeleteBundle(bundle: EmailBundle): boolean;
  /** `DeleteBundle` as a task. `GetResultBool()` of the task gives the result. */
  DeleteBundleAsync(bundle: EmailBundle): Task;
  DeleteByMsgnum(number: number): boolean;
  /** `DeleteByMsgnum` as a task. `GetResultBool()` of the task gives the result. */
  DeleteByMsgnumAsync(number: number): Task;
  DeleteByUidl(uidl: string): boolean;
  /** `DeleteByUidl` as a task. `GetResultBool()` of the task gives the result. */
  DeleteByUidlAsync(uidl: string): Task;
  DeleteEmail(email: Email): boolean;
  /** `DeleteEmail` as a task. `GetResultBool()` of the task gives the result. */
  DeleteEmailAsync(email: Email): Task;
  DeleteMultiple(uidls: StringArray): boolean;
  /** `DeleteMultiple` as a task. `GetResultBool()` of the task gives the result. */
  DeleteMultipleAsync(uidls: StringArray): Task;
  FetchByMsgnum(number: number): Email | null;
  /** `FetchByMsgnum` as a task. `LoadTaskResult(task)` of a new `Email` takes the result. */
  FetchByMsgnumAsync(number: number): Task;
  FetchEmail(uidl: string): Email | null;
  /** `FetchEmail` as a task. `LoadTaskResult(task)` of a new `Email` takes the result. */
  FetchEmailAsync(uidl: string): Task;
  FetchMime(uidl: string): Buffer;
  /** `FetchMime` as a task. `GetResultBytes()` of the task gives the result. */
  FetchMimeAsync(uidl: string): Task;
  FetchMimeBd(uidl: string, out: BinData): boolean;
  /** `FetchMimeBd` as a task. `GetResultBool()` of the task gives the result. */
  FetchMimeBdAsync(uidl: string, out: BinData): Task;
  FetchMimeByMsgnum(number: number): Buffer;
  /** `FetchMimeByMsgnum` as a task. `GetResultBytes()` of the task gives the result. */
  FetchMimeByMsgnumAsync(number: number): Task;
  FetchMultiple(uidls: StringArray): EmailBundle | null;
  /** `FetchMultiple` as a task. `LoadTaskResult(task)` of a new `EmailBundle` takes the result. */
  FetchMultipleAsync(uidls: StringArray): Task;
  FetchMultipleHeaders(uidls: StringArray, numBodyLines: number): EmailBundle | null;
  /** `FetchMultipleHeaders` as a task. `LoadTaskResult(task)` of a new `EmailBundle` takes the result. */
  FetchMultipleHeadersAsync(uidls: StringArray, numBodyLines: number): Task;
  FetchMultipleMime(uidls: StringArray): StringArray | null;
  /** `FetchMultipleMime` as a task. `LoadTaskResult(task)` of a new `StringArray` takes the result. */
  FetchMultipleMimeAsync(uidls: StringArray): Task;
  FetchSingleHeader(numBodyLines: number, number: number): Email | null;
  /** `FetchSingleHeader` as a task. `LoadTaskResult(task)` of a new `Email` takes the result. */
  FetchSingleHeaderAsync(numBodyLines: number, number: number): Task;
  FetchSingleHeaderByUidl(numBodyLines: number, uidl: string): Email | null;
  /** `FetchSingleHeaderByUidl` as a task. `LoadTaskResult(task)` of a new `Email` takes the result. */
  FetchSingleHeaderByUidlAsync(numBodyLines: number, uidl: string): Task;
  GetAllHeaders(numBodyLines: number): EmailBundle | null;
  /** `GetAllHeaders` as a task. `LoadTaskResult(task)` of a new `EmailBundle` takes the result. */
  GetAllHeadersAsync(numBodyLines: number): Task;
  GetBadEmailAddrs(): StringArray | null;
  GetFullEmail(header: Email): Email | null;
  /** `GetFullEmail` as a task. `LoadTaskResult(task)` of a new `Email` takes the result. */
  GetFullEmailAsync(header: Email): Task;
  GetHeaders(numBodyLines: number, first: number, last: number): EmailBundle | null;
  /** `GetHeaders` as a task. `LoadTaskResult(task)` of a new `EmailBundle` takes the result. */
  GetHeadersAsync(numBodyLines: number, first: number, last: number): Task;
  GetMailboxCount(): number;
  /** `GetMailboxCount` as a task. `GetResultInt()` of the task gives the result. */
  GetMailboxCountAsync(): Task;
  GetMailboxInfoXml(): string | null;
  /** `GetMailboxInfoXml` as a task. `GetResultString()` of the task gives the result. */
  GetMailboxInfoXmlAsync(): Task;
  GetMailboxSize(): number;
  /** `GetMailboxSize` as a task. `GetResultInt()` of the task gives the result. */
  GetMailboxSizeAsync(): Task;
  GetPop3SslServerCert(): Cert | null;
  GetSentToEmailAddrs(): StringArray | null;
  GetSizeByUidl(uidl: string): number;
  /** `GetSizeByUidl` as a task. `GetResultInt()` of the task gives the result. */
  GetSizeByUidlAsync(uidl: string): Task;
  GetSmtpSslServerCert(): Cert | null;
  GetUidls(): StringArray | null;
  /** `GetUidls` as a task. `LoadTaskResult(task)` of a new `StringArray` takes the result. */
  GetUidlsAsync(): Task;
  IsSmtpDsnCapable(): boolean;
  /** `IsSmtpDsnCapable` as a task. `GetResultBool()` of the task gives the result. */
  IsSmtpDsnCapableAsync(): Task;
  LastJsonData(): JsonObject | null;
  LoadEml(path: string): Email | null;
  LoadMbx(path: string): EmailBundle | null;
  LoadMime(mime: string): Email | null;
  LoadXmlEmail(path: string): Email | null;
  LoadXmlEmailString(xml: string): Email | null;
  LoadXmlFile(path: string): EmailBundle | null;
  LoadXmlString(xml: string): EmailBundle | null;
  MxLookup(emailOrDomain: string): string | null;
  MxLookupAll(emailOrDomain: string): StringArray | null;
  OpenSmtpConnection(): boolean;
  /** `OpenSmtpConnection` as a task. `GetResultBool()` of the task gives the result. */
  OpenSmtpConnectionAsync(): Task;
  Pop3Authenticate(): boolean;
  /** `Pop3Authenticate` as a task. `GetResultBool()` of the task gives the result. */
  Pop3AuthenticateAsync(): Task;
  Pop3BeginSession(): boolean;
  /** `Pop3BeginSession` as a task. `GetResultBool()` of the task gives the result. */
  Pop3BeginSessionAsync(): Task;
  Pop3Connect(): boolean;
  /** `Pop3Connect` as a task. `GetResultBool()` of the task gives the result. */
  Pop3ConnectAsync(): Task;
  Pop3EndSession(): boolean;
  /** `Pop3EndSession` as a task. `GetResultBool()` of the task gives the result. */
  Pop3EndSessionAsync(): Task;
  Pop3EndSessionNoQuit(): boolean;
  /** `Pop3EndSessionNoQuit` as a task. `GetResultBool()` of the task gives the result. */
  Pop3EndSessionNoQuitAsync(): Task;
  Pop3Noop(): boolean;
  /** `Pop3Noop` as a task. `GetResultBool()` of the task gives the result. */
  Pop3NoopAsync(): Task;
  Pop3Reset(): boolean;
  /** `Pop3Reset` as a task. `GetResultBool()` of the task gives the result. */
  Pop3ResetAsync(): Task;
  Pop3SendRawCommand(command: string, charset: string): string | null;
  /** `Pop3SendRawCommand` as a task. `GetResultString()` of the task gives the result. */
  Pop3SendRawCommandAsync(command: string, charset: string): Task;
  QuickSend(sender: string, recipients: string, subject: string, body: string, server: string): boolean;
  /** `QuickSend` as a task. `GetResultBool()` of the task gives the result. */
  QuickSendAsync(sender: string, recipients: string, subject: string, body: string, server: string): Task;
  RenderToMime(email: Email): string | null;
  RenderToMimeBd(email: Email, out: BinData): boolean;
  RenderToMimeBytes(email: Email): Buffer;
  RenderToMimeSb(email: Email, out: StringBuilder): boolean;
  SendBundle(bundle: EmailBundle): boolean;
  /** `SendBundle` as a task. `GetResultBool()` of the task gives the result. */
  SendBundleAsync(bundle: EmailBundle): Task;
  SendEmail(email: Email): boolean;
  /** `SendEmail` as a task. `GetResultBool()` of the task gives the result. */
  SendEmailAsync(email: Email): Task;
  SendMime(sender: string, recipients: string, mime: string): boolean;
  /** `SendMime` as a task. `GetResultBool()` of the task gives the result. */
  SendMimeAsync(sender: string, recipients: string, mime: string): Task;
  SendMimeBd(sender: string, recipients: string, mime: BinData): boolean;
  /** `SendMimeBd` as a task. `GetResultBool()` of the task gives the result. */
  SendMimeBdAsync(sender: string, recipients: string, mime: BinData): Task;
  SendMimeBytes(sender: string, recipients: string, mime: ArrayBufferView): boolean;
  /** `SendMimeBytes` as a task. `GetResultBool()` of the task gives the result. */
  SendMimeBytesAsync(sender: string, recipients: string, mime: ArrayBufferView): Task;
  SendMimeToList(sender: string, listPath: string, mime: string): boolean;
  /** `SendMimeToList` as a task. `GetResultBool()` of the task gives the result. */
  SendMimeToListAsync(sender: string, listPath: string, mime: string): Task;
  SendToDistributionList(email: Email, addresses: StringArray): boolean;
  /** `SendToDistributionList` as a task. `GetResultBool()` of the task gives the result. */
  SendToDistributionListAsync(email: Email, addresses: StringArray): Task;
  SetDecryptCert(cert: Cert): boolean;
  SetDecryptCert2(cert: Cert, key: PrivateKey): boolean;
  SetPassword(protocol: string, password: SecureString): boolean;
  SetSslClientCert(cert: Cert): boolean;
  SetSslClientCertPem(pemOrPath: string, password: string): boolean;
  SetSslClientCertPfx(path: string, password: string): boolean;
  SmtpAuthenticate(): boolean;
  /** `SmtpAuthenticate` as a task. `GetResultBool()` of the task gives the result. */
  SmtpAuthenticateAsync(): Task;
  SmtpConnect(): boolean;
  /** `SmtpConnect` as a task. `GetResultBool()` of the task gives the result. */
  SmtpConnectAsync(): Task;
  SmtpNoop(): boolean;
  /** `SmtpNoop` as a task. `GetResultBool()` of the task gives the result. */
  SmtpNoopAsync(): Task;
  SmtpReset(): boolean;
  /** `SmtpReset` as a task. `GetResultBool()` of the task gives the result. */
  SmtpResetAsync(): Task;
  SmtpSendRawCommand(command: string, charset: string, base64: boolean): string | null;
  /** `SmtpSendRawCommand` as a task. `GetResultString()` of the task gives the result. */
  SmtpSendRawCommandAsync(command: string, charset: string, base64: boolean): Task;
  SshAuthenticatePk(login: string, key: SshKey): boolean;
  /** `SshAuthenticatePk` as a task. `GetResultBool()` of the task gives the result. */
  SshAuthenticatePkAsync(login: string, key: SshKey): Task;
  SshAuthenticatePw(login: string, password: string): boolean;
  /** `SshAuthenticatePw` as a task. `GetResultBool()` of the task gives the result. */
  SshAuthenticatePwAsync(login: string, password: string): Task;
  SshCloseTunnel(): boolean;
  /** `SshCloseTunnel` as a task. `GetResultBool()` of the task gives the result. */
  SshCloseTunnelAsync(): Task;
  SshOpenTunnel(host: string, port: number): boolean;
  /** `SshOpenTunnel` as a task. `GetResultBool()` of the task gives the result. */
  SshOpenTunnelAsync(host: string, port: number): Task;
  TransferMail(): EmailBundle | null;
  /** `TransferMail` as a task. `LoadTaskResult(task)` of a new `EmailBundle` takes the result. */
  TransferMailAsync(): Task;
  TransferMultipleMime(uidls: StringArray): StringArray | null;
  /** `TransferMultipleMime` as a task. `LoadTaskResult(task)` of a new `StringArray` takes the result. */
  TransferMultipleMimeAsync(uidls: StringArray): Task;
  UseCertVault(vault: XmlCertVault): boolean;
  UseSsh(ssh: Ssh): boolean;
  UseSshTunnel(socket: Socket): boolean;
  VerifyPopConnection(): boolean;
  /** `VerifyPopConnection` as a task. `GetResultBool()` of the task gives the result. */
  VerifyPopConnectionAsync(): Task;
  VerifyPopLogin(): boolean;
  /** `VerifyPopLogin` as a task. `GetResultBool()` of the task gives the result. */
  VerifyPopLoginAsync(): Task;
  VerifyRecips(email: Email, badAddresses: StringArray): boolean;
  /** `VerifyRecips` as a task. `GetResultBool()` of the task gives the result. */
  VerifyRecipsAsync(email: Email, badAddresses: StringArray): Task;
  VerifySmtpConnection(): boolean;
  /** `VerifySmtpConnection` as a task. `GetResultBool()` of the task gives the result. */
  VerifySmtpConnectionAsync(): Task;
  VerifySmtpLogin(): boolean;
  /** `VerifySmtpLogin` as a task. `GetResultBool()` of the task gives the result. */
  VerifySmtpLoginAsync(): Task;
}

export class Mailboxes extends TolvaneObject {
  readonly Count: number;
  GetFlags(index: number): string | null;
  GetMailboxIndex(name: string): number;
  GetName(index: number): string | null;
  GetNthFlag(index: number, flagIndex: number): string | null;
  GetNumFlags(index: number): number;
  HasFlag(index: number, flag: string): boolean;
  HasInferiors(index: number): boolean;
  IsMarked(index: number): boolean;
  IsSelectable(index: number): boolean;
  /** Takes over the object that a finished task has made; `LastMethodSuccess` stays false. */
  LoadTaskResult(task: Task): void;
}

export class MessageSet extends TolvaneObject {
  readonly Count: number;
  HasUids: boolean;
  ContainsId(id: number): boolean;
  FromCompactString(text: string): boolean;
  GetId(index: number): number;
  InsertId(id: number): void;
  /** Takes over the object that a finished task has made; `LastMethodSuccess` stays false. */
  LoadTaskResult(task: Task): void;
  RemoveId(id: number): void;
  ToCommaSeparatedStr(): string | null;
  ToCompactString(): string | null;
}

export class Mht extends ReportingObject {
  AbortCurrent: boolean;
  BaseUrl: string;
  ConnectTimeout: number;
  DebugHtmlAfter: string;
  DebugHtmlBefore: string;
  DebugTagCleaning: boolean;
  EmbedImages: boolean;
  EmbedLocalOnly: boolean;
  FetchFromCache: boolean;
  HeartbeatMs: number;
  IgnoreMustRevalidate: boolean;
  IgnoreNoCache: boolean;
  NoScripts: boolean;
  NtlmAuth: boolean;
  NumCacheLevels: number;
  readonly NumCacheRoots: number;
  PreferIpv6: boolean;
  PreferMHTScripts: boolean;
  Proxy: string;
  ProxyLogin: string;
  ProxyPassword: string;
  ReadTimeout: number;
  RequireSslCertVerify: boolean;
  SocksHostname: string;
  SocksPassword: string;
  SocksPort: number;
  SocksUsername: string;
  SocksVersion: number;
  UnpackDirect: boolean;
  UnpackUseRelPaths: boolean;
  UpdateCache: boolean;
  UseCids: boolean;
  UseFilename: boolean;
  UseIEProxy: boolean;
  UseInline: boolean;
  WebSiteLogin: string;
  WebSiteLoginDomain: string;
  WebSitePassword: string;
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

export class Mime extends LoggingObject {
  Boundary: string;
  Charset: string;
  ContentType: string;
  readonly CurrentDateTime: string;
  Disposition: string;
  Encoding: string;
  Filename: string;
  Micalg: string;
  Name: string;
  readonly NumEncryptCerts: number;
  readonly NumHeaderFields: number;
  readonly NumParts: number;
  readonly NumSignerCerts: number;
  OaepHash: string;
  OaepMgfHash: string;
  OaepPadding: boolean;
  Pkcs7CryptAlg: string;
  Pkcs7KeyLength: number;
  Protocol: string;
  SigningAlg: string;
  SigningHashAlg: string;
  UnwrapExtras: boolean;
  UseMmDescription: boolean;
  UseXPkcs7: boolean;
  AddContentLength(): void;
  AddDecryptCert(cert: Cert): boolean;
  AddDetachedSignature(cert: Cert): boolean;
  AddDetachedSignature2(cert: Cert, transferHeaderFields: boolean): boolean;
  AddDetachedSignaturePk(cert: Cert, key: PrivateKey): boolean;
  AddDetachedSignaturePk2(cert: Cert, key: PrivateKey, transferHeaderFields: boolean): boolean;
  AddEncryptCert(cert: Cert): boolean;
  AddHeaderField(name: string, value: string): boolean;
  AddPfxSourceData(pfx: ArrayBufferView, password: string): boolean;
  AddPfxSourceFile(path: string, password: string): boolean;
  AppendPart(other: Mime): boolean;
  AppendPartFromFile(path: string): boolean;
  AsnBodyToXml(): string | null;
  ClearEncryptCerts(): void;
  ContainsEncryptedParts(): boolean;
  ContainsSignedParts(): boolean;
  Convert8Bit(): void;
  ConvertToMultipartAlt(): boolean;
  ConvertToMultipartMixed(): boolean;
  ConvertToSigned(cert: Cert): boolean;
  ConvertToSignedPk(cert: Cert, key: PrivateKey): boolean;
  Decrypt(): boolean;
  Decrypt2(cert: Cert, key: PrivateKey): boolean;
  DecryptUsingCert(cert: Cert): boolean;
  DecryptUsingPfxData(pfx: ArrayBufferView, password: string): boolean;
  DecryptUsingPfxFile(path: string, password: string): boolean;
  Encrypt(cert: Cert): boolean;
  EncryptN(): boolean;
  ExtractPartsToFiles(directory: string): StringArray | null;
  FindIssuer(cert: Cert): Cert | null;
  GetBodyBd(out: BinData): boolean;
  GetBodyBinary(): Buffer;
  GetBodyDecoded(): string | null;
  GetBodyEncoded(): string | null;
  GetEncryptCert(index: number): Cert | null;
  GetEntireBody(): string | null;
  GetEntireHead(): string | null;
  GetHeaderField(name: string): string | null;
  GetHeaderFieldAttribute(name: string, attribute: string): string | null;
  GetHeaderFieldName(index: number): string | null;
  GetHeaderFieldValue(index: number): string | null;
  GetMime(): string | null;
  GetMimeBd(out: BinData): boolean;
  GetMimeBytes(): Buffer;
  GetMimeSb(out: StringBuilder): boolean;
  GetPart(index: number): Mime | null;
  GetSignatureSigningTimeStr(index: number): string | null;
  GetSignerCert(index: number): Cert | null;
  GetSignerCertChain(index: number): CertChain | null;
  GetStructure(format: string): string | null;
  GetXml(): string | null;
  HasSignatureSigningTime(index: number): boolean;
  IsApplicationData(): boolean;
  IsAttachment(): boolean;
  IsAudio(): boolean;
  IsEncrypted(): boolean;
  IsHtml(): boolean;
  IsImage(): boolean;
  IsMultipart(): boolean;
  IsMultipartAlternative(): boolean;
  IsMultipartMixed(): boolean;
  IsMultipartRelated(): boolean;
  IsPlainText(): boolean;
  IsSigned(): boolean;
  IsText(): boolean;
  IsVideo(): boolean;
  IsXml(): boolean;
  LastJsonData(): JsonObject | null;
  LoadMime(text: string): boolean;
  LoadMimeBd(bytes: BinData): boolean;
  LoadMimeBytes(bytes: ArrayBufferView): boolean;
  LoadMimeFile(path: string): boolean;
  LoadMimeSb(text: StringBuilder): boolean;
  LoadXml(xml: string): boolean;
  LoadXmlFile(path: string): boolean;
  NewMessageRfc822(message: Mime): boolean;
  NewMultipartAlternative(): boolean;
  NewMultipartMixed(): boolean;
  NewMultipartRelated(): boolean;
  RemoveHeaderField(name: string, allOccurrences: boolean): void;
  RemovePart(index: number): boolean;
  SaveBody(path: string): boolean;
  SaveMime(path: string): boolean;
  SaveXml(path: string): boolean;
  SetBody(text: string): void;
  SetBodyFromBinary(bytes: ArrayBufferView): boolean;
  SetBodyFromEncoded(encoding: string, encoded: string): boolean;
  SetBodyFromFile(path: string): boolean;
  SetBodyFromHtml(text: string): boolean;
  SetBodyFromPlainText(text: string): boolean;
  SetBodyFromXml(text: string): boolean;
  SetHeaderField(name: string, value: string): boolean;
  SetVerifyCert(cert: Cert): boolean;
  UnwrapSecurity(): boolean;
  UrlEncodeBody(charset: string): void;
  UseCertVault(vault: XmlCertVault): boolean;
  Verify(): boolean;
}

export class Ntlm extends LoggingObject {
  ClientChallenge: string;
  DnsComputerName: string;
  DnsDomainName: string;
  Domain: string;
  EncodingMode: string;
  Flags: string;
  NetBiosComputerName: string;
  NetBiosDomainName: string;
  NtlmVersion: number;
  OemCodePage: number;
  Password: string;
  ServerChallenge: string;
  TargetName: string;
  UserName: string;
  Workstation: string;
  CompareType3(first: string, second: string): boolean;
  GenType1(): string | null;
  GenType2(type1: string): string | null;
  GenType3(type2: string): string | null;
  LoadType3(message: string): boolean;
  ParseType1(message: string): string | null;
  ParseType2(message: string): string | null;
  ParseType3(message: string): string | null;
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

export class OAuth2 extends ReportingObject {
  AccessToken: string;
  readonly AccessTokenResponse: string;
  AppCallbackUrl: string;
  readonly AuthFlowState: number;
  AuthorizationEndpoint: string;
  ClientId: string;
  ClientSecret: string;
  CodeChallenge: boolean;
  CodeChallengeMethod: string;
  readonly FailureInfo: string;
  ListenPort: number;
  ListenPortRangeEnd: number;
  LocalHost: string;
  RedirectAllowHtml: string;
  RedirectDenyHtml: string;
  RefreshToken: string;
  Resource: string;
  Scope: string;
  TokenEndpoint: string;
  TokenType: string;
  UseBasicAuth: boolean;
  Cancel(): boolean;
  GetRedirectRequestParam(name: string): string | null;
  Monitor(): boolean;
  /** `Monitor` as a task. `GetResultBool()` of the task gives the result. */
  MonitorAsync(): Task;
  RefreshAccessToken(): boolean;
  /** `RefreshAccessToken` as a task. `GetResultBool()` of the task gives the result. */
  RefreshAccessTokenAsync(): Task;
  SetRefreshHeader(name: string, value: string): boolean;
  /** `SetRefreshHeader` as a task. `GetResultBool()` of the task gives the result. */
  SetRefreshHeaderAsync(name: string, value: string): Task;
  SleepMs(ms: number): void;
  StartAuth(): string | null;
  UseConnection(socket: Socket): boolean;
}

export class Pem extends ReportingObject {
  AppendMode: boolean;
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

export class Rest extends ReportingObject {
  AllowHeaderFolding: boolean;
  AllowHeaderQB: boolean;
  Authorization: string;
  readonly ConnectFailReason: number;
  ConnectTimeoutMs: number;
  DebugMode: boolean;
  HeartbeatMs: number;
  Host: string;
  IdleTimeoutMs: number;
  readonly LastRequestHeader: string;
  readonly LastRequestStartLine: string;
  readonly NumResponseHeaders: number;
  PartSelector: string;
  PercentDoneOnSend: boolean;
  readonly ResponseHeader: string;
  readonly ResponseStatusCode: number;
  readonly ResponseStatusText: string;
  StreamNonChunked: boolean;
  AddHeader(name: string, value: string): boolean;
  AddMwsSignature(verb: string, path: string, host: string, secretKey: string): boolean;
  AddPathParam(name: string, value: string): boolean;
  AddQueryParam(name: string, value: string): boolean;
  AddQueryParams(query: string): boolean;
  AddQueryParamSb(name: string, value: StringBuilder): boolean;
  ClearAllHeaders(): boolean;
  ClearAllParts(): boolean;
  ClearAllPathParams(): boolean;
  ClearAllQueryParams(): boolean;
  ClearAuth(): boolean;
  ClearResponseBodyStream(): void;
  Connect(host: string, port: number, tls: boolean, autoReconnect: boolean): boolean;
  /** `Connect` as a task. `GetResultBool()` of the task gives the result. */
  ConnectAsync(host: string, port: number, tls: boolean, autoReconnect: boolean): Task;
  Disconnect(maxWaitMs: number): boolean;
  /** `Disconnect` as a task. `GetResultBool()` of the task gives the result. */
  DisconnectAsync(maxWaitMs: number): Task;
  FullRequestBd(verb: string, path: string, body: BinData, answer: StringBuilder): boolean;
  /** `FullRequestBd` as a task. `GetResultBool()` of the task gives the result. */
  FullRequestBdAsync(verb: string, path: string, body: BinData, answer: StringBuilder): Task;
  FullRequestBinary(verb: string, path: string, body: ArrayBufferView): string | null;
  /** `FullRequestBinary` as a task. `GetResultString()` of the task gives the result. */
  FullRequestBinaryAsync(verb: string, path: string, body: ArrayBufferView): Task;
  FullRequestFormUrlEncoded(verb: string, path: string): string | null;
  /** `FullRequestFormUrlEncoded` as a task. `GetResultString()` of the task gives the result. */
  FullRequestFormUrlEncodedAsync(verb: string, path: string): Task;
  FullRequestMultipart(verb: string, path: string): string | null;
  /** `FullRequestMultipart` as a task. `GetResultString()` of the task gives the result. */
  FullRequestMultipartAsync(verb: string, path: string): Task;
  FullRequestNoBody(verb: string, path: string): string | null;
  /** `FullRequestNoBody` as a task. `GetResultString()` of the task gives the result. */
  FullRequestNoBodyAsync(verb: string, path: string): Task;
  FullRequestNoBodyBd(verb: string, path: string, answer: BinData): boolean;
  /** `FullRequestNoBodyBd` as a task. `GetResultBool()` of the task gives the result. */
  FullRequestNoBodyBdAsync(verb: string, path: string, answer: BinData): Task;
  FullRequestNoBodySb(verb: string, path: string, answer: StringBuilder): boolean;
  /** `FullRequestNoBodySb` as a task. `GetResultBool()` of the task gives the result. */
  FullRequestNoBodySbAsync(verb: string, path: string, answer: StringBuilder): Task;
  FullRequestSb(verb: string, path: string, body: StringBuilder, answer: StringBuilder): boolean;
  /** `FullRequestSb` as a task. `GetResultBool()` of the task gives the result. */
  FullRequestSbAsync(verb: string, path: string, body: StringBuilder, answer: StringBuilder): Task;
  FullRequestStream(verb: string, path: string, body: Stream): string | null;
  /** `FullRequestStream` as a task. `GetResultString()` of the task gives the result. */
  FullRequestStreamAsync(verb: string, path: string, body: Stream): Task;
  FullRequestString(verb: string, path: string, body: string): string | null;
  /** `FullRequestString` as a task. `GetResultString()` of the task gives the result. */
  FullRequestStringAsync(verb: string, path: string, body: string): Task;
  GetLastDebugRequest(out: BinData): boolean;
  ReadRespBd(out: BinData): boolean;
  /** `ReadRespBd` as a task. `GetResultBool()` of the task gives the result. */
  ReadRespBdAsync(out: BinData): Task;
  ReadRespBodyBinary(): Buffer;
  /** `ReadRespBodyBinary` as a task. `GetResultBytes()` of the task gives the result. */
  ReadRespBodyBinaryAsync(): Task;
  ReadRespBodyStream(out: Stream, setCharset: boolean): boolean;
  /** `ReadRespBodyStream` as a task. `GetResultBool()` of the task gives the result. */
  ReadRespBodyStreamAsync(out: Stream, setCharset: boolean): Task;
  ReadRespBodyString(): string | null;
  /** `ReadRespBodyString` as a task. `GetResultString()` of the task gives the result. */
  ReadRespBodyStringAsync(): Task;
  ReadResponseHeader(): number;
  /** `ReadResponseHeader` as a task. `GetResultInt()` of the task gives the result. */
  ReadResponseHeaderAsync(): Task;
  ReadRespSb(out: StringBuilder): boolean;
  /** `ReadRespSb` as a task. `GetResultBool()` of the task gives the result. */
  ReadRespSbAsync(out: StringBuilder): Task;
  RedirectUrl(): Url | null;
  RemoveHeader(name: string): boolean;
  RemoveQueryParam(name: string): boolean;
  ResponseHdrByName(name: string): string | null;
  ResponseHdrName(index: number): string | null;
  ResponseHdrValue(index: number): string | null;
  SendReqBd(verb: string, path: string, body: BinData): boolean;
  /** `SendReqBd` as a task. `GetResultBool()` of the task gives the result. */
  SendReqBdAsync(verb: string, path: string, body: BinData): Task;
  SendReqBinaryBody(verb: string, path: string, body: ArrayBufferView): boolean;
  /** `SendReqBinaryBody` as a task. `GetResultBool()` of the task gives the result. */
  SendReqBinaryBodyAsync(verb: string, path: string, body: ArrayBufferView): Task;
  SendReqFormUrlEncoded(verb: string, path: string): boolean;
  /** `SendReqFormUrlEncoded` as a task. `GetResultBool()` of the task gives the result. */
  SendReqFormUrlEncodedAsync(verb: string, path: string): Task;
  SendReqMultipart(verb: string, path: string): boolean;
  /** `SendReqMultipart` as a task. `GetResultBool()` of the task gives the result. */
  SendReqMultipartAsync(verb: string, path: string): Task;
  SendReqNoBody(verb: string, path: string): boolean;
  /** `SendReqNoBody` as a task. `GetResultBool()` of the task gives the result. */
  SendReqNoBodyAsync(verb: string, path: string): Task;
  SendReqSb(verb: string, path: string, body: StringBuilder): boolean;
  /** `SendReqSb` as a task. `GetResultBool()` of the task gives the result. */
  SendReqSbAsync(verb: string, path: string, body: StringBuilder): Task;
  SendReqStreamBody(verb: string, path: string, body: Stream): boolean;
  /** `SendReqStreamBody` as a task. `GetResultBool()` of the task gives the result. */
  SendReqStreamBodyAsync(verb: string, path: string, body: Stream): Task;
  SendReqStringBody(verb: string, path: string, body: string): boolean;
  /** `SendReqStringBody` as a task. `GetResultBool()` of the task gives the result. */
  SendReqStringBodyAsync(verb: string, path: string, body: string): Task;
  SetAuthAws(settings: AuthAws): boolean;
  SetAuthAzureAD(tokens: AuthAzureAD): boolean;
  SetAuthAzureSas(settings: AuthAzureSAS): boolean;
  SetAuthAzureStorage(settings: AuthAzureStorage): boolean;
  SetAuthBasic(login: string, password: string): boolean;
  SetAuthBasicSecure(login: SecureString, password: SecureString): boolean;
  SetAuthGoogle(tokens: AuthGoogle): boolean;
  SetAuthOAuth1(settings: OAuth1, useQueryParams: boolean): boolean;
  SetAuthOAuth2(tokens: OAuth2): boolean;
  SetMultipartBodyBd(body: BinData): boolean;
  SetMultipartBodyBinary(body: ArrayBufferView): boolean;
  SetMultipartBodySb(body: StringBuilder): boolean;
  SetMultipartBodyStream(body: Stream): boolean;
  SetMultipartBodyString(body: string): boolean;
  SetResponseBodyStream(expectedStatus: number, setCharset: boolean, out: Stream): boolean;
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

export class Rss extends ReportingObject {
  readonly NumChannels: number;
  readonly NumItems: number;
  AddNewChannel(): Rss | null;
  AddNewImage(): Rss | null;
  AddNewItem(): Rss | null;
  DownloadRss(url: string): boolean;
  /** `DownloadRss` as a task. `GetResultBool()` of the task gives the result. */
  DownloadRssAsync(url: string): Task;
  GetAttr(tag: string, name: string): string | null;
  GetChannel(index: number): Rss | null;
  GetCount(tag: string): number;
  GetDateStr(tag: string): string | null;
  GetImage(): Rss | null;
  GetInt(tag: string): number;
  GetItem(index: number): Rss | null;
  GetString(tag: string): string | null;
  LoadRssFile(path: string): boolean;
  LoadRssString(xml: string): boolean;
  MGetAttr(tag: string, index: number, name: string): string | null;
  MGetString(tag: string, index: number): string | null;
  MSetAttr(tag: string, index: number, name: string, value: string): boolean;
  MSetString(tag: string, index: number, value: string): boolean;
  NewRss(): void;
  Remove(tag: string): void;
  SetAttr(tag: string, name: string, value: string): void;
  SetDateNow(tag: string): void;
  SetDateStr(tag: string, date: string): void;
  SetInt(tag: string, value: number): void;
  SetString(tag: string, value: string): void;
  ToXmlString(): string | null;
}

export class SFtp extends ReportingObject {
  AbortCurrent: boolean;
  readonly AccumulateBuffer: Buffer;
  readonly AuthFailReason: number;
  BandwidthThrottleDown: number;
  BandwidthThrottleUp: number;
  ClientIdentifier: string;
  ClientIpAddress: string;
  ConnectTimeoutMs: number;
  readonly DisconnectCode: number;
  readonly DisconnectReason: string;
  EnableCache: boolean;
  EnableCompression: boolean;
  FilenameCharset: string;
  ForceCipher: string;
  ForceV3: boolean;
  HeartbeatMs: number;
  HostKeyAlg: string;
  readonly HostKeyFingerprint: string;
  HttpProxyAuthMethod: string;
  HttpProxyDomain: string;
  HttpProxyHostname: string;
  HttpProxyPassword: string;
  HttpProxyPort: number;
  HttpProxyUsername: string;
  IdleTimeoutMs: number;
  IncludeDotDirs: boolean;
  readonly InitializeFailCode: number;
  readonly InitializeFailReason: string;
  readonly IsConnected: boolean;
  KeepSessionLog: boolean;
  MaxPacketSize: number;
  readonly PasswordChangeRequested: boolean;
  PercentDoneScale: number;
  PreferIpv6: boolean;
  PreserveDate: boolean;
  readonly ProtocolVersion: number;
  ReadDirMustMatch: string;
  ReadDirMustNotMatch: string;
  readonly ServerIdentifier: string;
  readonly SessionLog: string;
  SocksHostname: string;
  SocksPassword: string;
  SocksPort: number;
  SocksUsername: string;
  SocksVersion: number;
  SoRcvBuf: number;
  SoSndBuf: number;
  SyncCreateAllLocalDirs: boolean;
  SyncDirectives: string;
  SyncedFiles: string;
  SyncMustMatch: string;
  SyncMustMatchDir: string;
  SyncMustNotMatch: string;
  SyncMustNotMatchDir: string;
  TcpNoDelay: boolean;
  UncommonOptions: string;
  UploadChunkSize: number;
  UtcMode: boolean;
  readonly XferByteCount: number;
  readonly XferByteCount64: number;
  AccumulateBytes(handle: string, maxBytes: number): number;
  /** `AccumulateBytes` as a task. `GetResultInt()` of the task gives the result. */
  AccumulateBytesAsync(handle: string, maxBytes: number): Task;
  Add64(a: string, b: string): string | null;
  AuthenticatePk(login: string, key: SshKey): boolean;
  /** `AuthenticatePk` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticatePkAsync(login: string, key: SshKey): Task;
  AuthenticatePw(login: string, password: string): boolean;
  /** `AuthenticatePw` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticatePwAsync(login: string, password: string): Task;
  AuthenticatePwPk(login: string, password: string, key: SshKey): boolean;
  /** `AuthenticatePwPk` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticatePwPkAsync(login: string, password: string, key: SshKey): Task;
  AuthenticateSecPw(login: SecureString, password: SecureString): boolean;
  /** `AuthenticateSecPw` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticateSecPwAsync(login: SecureString, password: SecureString): Task;
  AuthenticateSecPwPk(login: SecureString, password: SecureString, key: SshKey): boolean;
  /** `AuthenticateSecPwPk` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticateSecPwPkAsync(login: SecureString, password: SecureString, key: SshKey): Task;
  ClearAccumulateBuffer(): void;
  ClearCache(): void;
  ClearSessionLog(): void;
  CloseHandle(handle: string): boolean;
  /** `CloseHandle` as a task. `GetResultBool()` of the task gives the result. */
  CloseHandleAsync(handle: string): Task;
  Connect(hostname: string, port: number): boolean;
  /** `Connect` as a task. `GetResultBool()` of the task gives the result. */
  ConnectAsync(hostname: string, port: number): Task;
  ConnectThroughSsh(ssh: Ssh, hostname: string, port: number): boolean;
  /** `ConnectThroughSsh` as a task. `GetResultBool()` of the task gives the result. */
  ConnectThroughSshAsync(ssh: Ssh, hostname: string, port: number): Task;
  CopyFileAttr(localFile: string, file: string, isHandle: boolean): boolean;
  /** `CopyFileAttr` as a task. `GetResultBool()` of the task gives the result. */
  CopyFileAttrAsync(localFile: string, file: string, isHandle: boolean): Task;
  CreateDir(path: string): boolean;
  /** `CreateDir` as a task. `GetResultBool()` of the task gives the result. */
  CreateDirAsync(path: string): Task;
  Disconnect(): void;
  DownloadBd(remotePath: string, out: BinData): boolean;
  /** `DownloadBd` as a task. `GetResultBool()` of the task gives the result. */
  DownloadBdAsync(remotePath: string, out: BinData): Task;
  DownloadFile(handle: string, toFilename: string): boolean;
  /** `DownloadFile` as a task. `GetResultBool()` of the task gives the result. */
  DownloadFileAsync(handle: string, toFilename: string): Task;
  DownloadFileByName(remotePath: string, localPath: string): boolean;
  /** `DownloadFileByName` as a task. `GetResultBool()` of the task gives the result. */
  DownloadFileByNameAsync(remotePath: string, localPath: string): Task;
  DownloadSb(remotePath: string, charset: string, out: StringBuilder): boolean;
  /** `DownloadSb` as a task. `GetResultBool()` of the task gives the result. */
  DownloadSbAsync(remotePath: string, charset: string, out: StringBuilder): Task;
  Eof(handle: string): boolean;
  FileExists(path: string, followLinks: boolean): number;
  /** `FileExists` as a task. `GetResultInt()` of the task gives the result. */
  FileExistsAsync(path: string, followLinks: boolean): Task;
  Fsync(handle: string): boolean;
  /** `Fsync` as a task. `GetResultBool()` of the task gives the result. */
  FsyncAsync(handle: string): Task;
  GetFileCreateDt(file: string, followLinks: boolean, isHandle: boolean): QxDateTime | null;
  /** `GetFileCreateDt` as a task. `LoadTaskResult(task)` of a new `QxDateTime` takes the result. */
  GetFileCreateDtAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  GetFileCreateTimeStr(file: string, followLinks: boolean, isHandle: boolean): string | null;
  /** `GetFileCreateTimeStr` as a task. `GetResultString()` of the task gives the result. */
  GetFileCreateTimeStrAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  GetFileGroup(file: string, followLinks: boolean, isHandle: boolean): string | null;
  /** `GetFileGroup` as a task. `GetResultString()` of the task gives the result. */
  GetFileGroupAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  GetFileLastAccessDt(file: string, followLinks: boolean, isHandle: boolean): QxDateTime | null;
  /** `GetFileLastAccessDt` as a task. `LoadTaskResult(task)` of a new `QxDateTime` takes the result. */
  GetFileLastAccessDtAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  GetFileLastAccessStr(file: string, followLinks: boolean, isHandle: boolean): string | null;
  /** `GetFileLastAccessStr` as a task. `GetResultString()` of the task gives the result. */
  GetFileLastAccessStrAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  GetFileLastModifiedDt(file: string, followLinks: boolean, isHandle: boolean): QxDateTime | null;
  /** `GetFileLastModifiedDt` as a task. `LoadTaskResult(task)` of a new `QxDateTime` takes the result. */
  GetFileLastModifiedDtAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  GetFileLastModifiedStr(file: string, followLinks: boolean, isHandle: boolean): string | null;
  /** `GetFileLastModifiedStr` as a task. `GetResultString()` of the task gives the result. */
  GetFileLastModifiedStrAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  GetFileOwner(file: string, followLinks: boolean, isHandle: boolean): string | null;
  /** `GetFileOwner` as a task. `GetResultString()` of the task gives the result. */
  GetFileOwnerAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  GetFilePermissions(file: string, followLinks: boolean, isHandle: boolean): number;
  /** `GetFilePermissions` as a task. `GetResultInt()` of the task gives the result. */
  GetFilePermissionsAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  GetFileSize32(file: string, followLinks: boolean, isHandle: boolean): number;
  GetFileSize64(file: string, followLinks: boolean, isHandle: boolean): number;
  GetFileSizeStr(file: string, followLinks: boolean, isHandle: boolean): string | null;
  HardLink(oldPath: string, newPath: string): boolean;
  /** `HardLink` as a task. `GetResultBool()` of the task gives the result. */
  HardLinkAsync(oldPath: string, newPath: string): Task;
  InitializeSftp(): boolean;
  /** `InitializeSftp` as a task. `GetResultBool()` of the task gives the result. */
  InitializeSftpAsync(): Task;
  LastReadFailed(handle: string): boolean;
  LastReadNumBytes(handle: string): number;
  OpenDir(path: string): string | null;
  /** `OpenDir` as a task. `GetResultString()` of the task gives the result. */
  OpenDirAsync(path: string): Task;
  OpenFile(path: string, access: string, createDisposition: string): string | null;
  /** `OpenFile` as a task. `GetResultString()` of the task gives the result. */
  OpenFileAsync(path: string, access: string, createDisposition: string): Task;
  ReadDir(handle: string): SFtpDir | null;
  /** `ReadDir` as a task. `LoadTaskResult(task)` of a new `SFtpDir` takes the result. */
  ReadDirAsync(handle: string): Task;
  ReadFileBd(handle: string, numBytes: number, out: BinData): boolean;
  /** `ReadFileBd` as a task. `GetResultBool()` of the task gives the result. */
  ReadFileBdAsync(handle: string, numBytes: number, out: BinData): Task;
  ReadFileBytes(handle: string, numBytes: number): Buffer;
  /** `ReadFileBytes` as a task. `GetResultBytes()` of the task gives the result. */
  ReadFileBytesAsync(handle: string, numBytes: number): Task;
  ReadFileBytes32(handle: string, offset: number, numBytes: number): Buffer;
  ReadFileBytes64(handle: string, offset: number, numBytes: number): Buffer;
  ReadFileBytes64s(handle: string, offset: string, numBytes: number): Buffer;
  ReadFileText(handle: string, numBytes: number, charset: string): string | null;
  /** `ReadFileText` as a task. `GetResultString()` of the task gives the result. */
  ReadFileTextAsync(handle: string, numBytes: number, charset: string): Task;
  ReadFileText32(handle: string, offset: number, numBytes: number, charset: string): string | null;
  ReadFileText64(handle: string, offset: number, numBytes: number, charset: string): string | null;
  ReadFileText64s(handle: string, offset: string, numBytes: number, charset: string): string | null;
  ReadLink(path: string): string | null;
  /** `ReadLink` as a task. `GetResultString()` of the task gives the result. */
  ReadLinkAsync(path: string): Task;
  RealPath(originalPath: string, composePath: string): string | null;
  /** `RealPath` as a task. `GetResultString()` of the task gives the result. */
  RealPathAsync(originalPath: string, composePath: string): Task;
  RemoveDir(path: string): boolean;
  /** `RemoveDir` as a task. `GetResultBool()` of the task gives the result. */
  RemoveDirAsync(path: string): Task;
  RemoveFile(path: string): boolean;
  /** `RemoveFile` as a task. `GetResultBool()` of the task gives the result. */
  RemoveFileAsync(path: string): Task;
  RenameFileOrDir(oldPath: string, newPath: string): boolean;
  /** `RenameFileOrDir` as a task. `GetResultBool()` of the task gives the result. */
  RenameFileOrDirAsync(oldPath: string, newPath: string): Task;
  ResumeDownloadFileByName(remotePath: string, localPath: string): boolean;
  /** `ResumeDownloadFileByName` as a task. `GetResultBool()` of the task gives the result. */
  ResumeDownloadFileByNameAsync(remotePath: string, localPath: string): Task;
  ResumeUploadFileByName(remotePath: string, localPath: string): boolean;
  /** `ResumeUploadFileByName` as a task. `GetResultBool()` of the task gives the result. */
  ResumeUploadFileByNameAsync(remotePath: string, localPath: string): Task;
  SendIgnore(): boolean;
  /** `SendIgnore` as a task. `GetResultBool()` of the task gives the result. */
  SendIgnoreAsync(): Task;
  SetCreateDt(file: string, isHandle: boolean, date: QxDateTime): boolean;
  /** `SetCreateDt` as a task. `GetResultBool()` of the task gives the result. */
  SetCreateDtAsync(file: string, isHandle: boolean, date: QxDateTime): Task;
  SetCreateTimeStr(file: string, isHandle: boolean, date: string): boolean;
  /** `SetCreateTimeStr` as a task. `GetResultBool()` of the task gives the result. */
  SetCreateTimeStrAsync(file: string, isHandle: boolean, date: string): Task;
  SetLastAccessDt(file: string, isHandle: boolean, date: QxDateTime): boolean;
  /** `SetLastAccessDt` as a task. `GetResultBool()` of the task gives the result. */
  SetLastAccessDtAsync(file: string, isHandle: boolean, date: QxDateTime): Task;
  SetLastAccessTimeStr(file: string, isHandle: boolean, date: string): boolean;
  /** `SetLastAccessTimeStr` as a task. `GetResultBool()` of the task gives the result. */
  SetLastAccessTimeStrAsync(file: string, isHandle: boolean, date: string): Task;
  SetLastModifiedDt(file: string, isHandle: boolean, date: QxDateTime): boolean;
  /** `SetLastModifiedDt` as a task. `GetResultBool()` of the task gives the result. */
  SetLastModifiedDtAsync(file: string, isHandle: boolean, date: QxDateTime): Task;
  SetLastModifiedTimeStr(file: string, isHandle: boolean, date: string): boolean;
  /** `SetLastModifiedTimeStr` as a task. `GetResultBool()` of the task gives the result. */
  SetLastModifiedTimeStrAsync(file: string, isHandle: boolean, date: string): Task;
  SetOwnerAndGroup(file: string, isHandle: boolean, owner: string, group: string): boolean;
  /** `SetOwnerAndGroup` as a task. `GetResultBool()` of the task gives the result. */
  SetOwnerAndGroupAsync(file: string, isHandle: boolean, owner: string, group: string): Task;
  SetPermissions(file: string, isHandle: boolean, permissions: number): boolean;
  /** `SetPermissions` as a task. `GetResultBool()` of the task gives the result. */
  SetPermissionsAsync(file: string, isHandle: boolean, permissions: number): Task;
  SymLink(oldPath: string, newPath: string): boolean;
  /** `SymLink` as a task. `GetResultBool()` of the task gives the result. */
  SymLinkAsync(oldPath: string, newPath: string): Task;
  SyncTreeDownload(remoteRoot: string, localRoot: string, mode: number, recurse: boolean): boolean;
  /** `SyncTreeDownload` as a task. `GetResultBool()` of the task gives the result. */
  SyncTreeDownloadAsync(remoteRoot: string, localRoot: string, mode: number, recurse: boolean): Task;
  SyncTreeUpload(localRoot: string, remoteRoot: string, mode: number, recurse: boolean): boolean;
  /** `SyncTreeUpload` as a task. `GetResultBool()` of the task gives the result. */
  SyncTreeUploadAsync(localRoot: string, remoteRoot: string, mode: number, recurse: boolean): Task;
  UploadBd(data: BinData, remotePath: string): boolean;
  /** `UploadBd` as a task. `GetResultBool()` of the task gives the result. */
  UploadBdAsync(data: BinData, remotePath: string): Task;
  UploadFile(handle: string, fromFilename: string): boolean;
  /** `UploadFile` as a task. `GetResultBool()` of the task gives the result. */
  UploadFileAsync(handle: string, fromFilename: string): Task;
  UploadFileByName(remotePath: string, localPath: string): boolean;
  /** `UploadFileByName` as a task. `GetResultBool()` of the task gives the result. */
  UploadFileByNameAsync(remotePath: string, localPath: string): Task;
  UploadSb(text: StringBuilder, remotePath: string, charset: string, includeBom: boolean): boolean;
  /** `UploadSb` as a task. `GetResultBool()` of the task gives the result. */
  UploadSbAsync(text: StringBuilder, remotePath: string, charset: string, includeBom: boolean): Task;
  WriteFileBd(handle: string, data: BinData): boolean;
  /** `WriteFileBd` as a task. `GetResultBool()` of the task gives the result. */
  WriteFileBdAsync(handle: string, data: BinData): Task;
  WriteFileBytes(handle: string, data: ArrayBufferView): boolean;
  /** `WriteFileBytes` as a task. `GetResultBool()` of the task gives the result. */
  WriteFileBytesAsync(handle: string, data: ArrayBufferView): Task;
  WriteFileBytes32(handle: string, offset: number, data: ArrayBufferView): boolean;
  WriteFileBytes64(handle: string, offset: number, data: ArrayBufferView): boolean;
  WriteFileBytes64s(handle: string, offset: string, data: ArrayBufferView): boolean;
  WriteFileText(handle: string, charset: string, text: string): boolean;
  /** `WriteFileText` as a task. `GetResultBool()` of the task gives the result. */
  WriteFileTextAsync(handle: string, charset: string, text: string): Task;
  WriteFileText32(handle: string, offset: number, charset: string, text: string): boolean;
  WriteFileText64(handle: string, offset: number, charset: string, text: string): boolean;
  WriteFileText64s(handle: string, offset: string, charset: string, text: string): boolean;
}

export class SFtpDir extends TolvaneObject {
  readonly NumFilesAndDirs: number;
  readonly OriginalPath: string;
  GetFilename(index: number): string | null;
  GetFileObject(index: number): SFtpFile | null;
  /** Takes over the object that a finished task has made; `LastMethodSuccess` stays false. */
  LoadTaskResult(task: Task): void;
}

export class SFtpFile extends TolvaneObject {
  readonly CreateTimeStr: string;
  readonly Filename: string;
  readonly FileType: string;
  readonly Gid: number;
  readonly Group: string;
  readonly IsAppendOnly: boolean;
  readonly IsArchive: boolean;
  readonly IsCaseInsensitive: boolean;
  readonly IsCompressed: boolean;
  readonly IsDirectory: boolean;
  readonly IsEncrypted: boolean;
  readonly IsHidden: boolean;
  readonly IsImmutable: boolean;
  readonly IsReadOnly: boolean;
  readonly IsRegular: boolean;
  readonly IsSparse: boolean;
  readonly IsSymLink: boolean;
  readonly IsSync: boolean;
  readonly IsSystem: boolean;
  readonly LastAccessTimeStr: string;
  readonly LastModifiedTimeStr: string;
  readonly Owner: string;
  readonly Permissions: number;
  readonly Size32: number;
  readonly Size64: number;
  readonly SizeStr: string;
  readonly Uid: number;
  GetCreateDt(): QxDateTime | null;
  GetLastAccessDt(): QxDateTime | null;
  GetLastModifiedDt(): QxDateTime | null;
}

export class Scp extends ReportingObject {
  AbortCurrent: boolean;
  HeartbeatMs: number;
  PercentDoneScale: number;
  SyncedFiles: string;
  SyncMustMatch: string;
  SyncMustMatchDir: string;
  SyncMustNotMatch: string;
  SyncMustNotMatchDir: string;
  UncommonOptions: string;
  UnixPermOverride: string;
  DownloadBd(remotePath: string, out: BinData): boolean;
  /** `DownloadBd` as a task. `GetResultBool()` of the task gives the result. */
  DownloadBdAsync(remotePath: string, out: BinData): Task;
  DownloadBinary(remotePath: string): Buffer;
  /** `DownloadBinary` as a task. `GetResultBytes()` of the task gives the result. */
  DownloadBinaryAsync(remotePath: string): Task;
  DownloadBinaryEncoded(remotePath: string, encoding: string): string | null;
  /** `DownloadBinaryEncoded` as a task. `GetResultString()` of the task gives the result. */
  DownloadBinaryEncodedAsync(remotePath: string, encoding: string): Task;
  DownloadFile(remotePath: string, localPath: string): boolean;
  /** `DownloadFile` as a task. `GetResultBool()` of the task gives the result. */
  DownloadFileAsync(remotePath: string, localPath: string): Task;
  DownloadString(remotePath: string, charset: string): string | null;
  /** `DownloadString` as a task. `GetResultString()` of the task gives the result. */
  DownloadStringAsync(remotePath: string, charset: string): Task;
  SyncTreeDownload(remoteRoot: string, localRoot: string, mode: number, recurse: boolean): boolean;
  /** `SyncTreeDownload` as a task. `GetResultBool()` of the task gives the result. */
  SyncTreeDownloadAsync(remoteRoot: string, localRoot: string, mode: number, recurse: boolean): Task;
  SyncTreeUpload(localRoot: string, remoteRoot: string, mode: number, recurse: boolean): boolean;
  /** `SyncTreeUpload` as a task. `GetResultBool()` of the task gives the result. */
  SyncTreeUploadAsync(localRoot: string, remoteRoot: string, mode: number, recurse: boolean): Task;
  UploadBd(remotePath: string, data: BinData): boolean;
  /** `UploadBd` as a task. `GetResultBool()` of the task gives the result. */
  UploadBdAsync(remotePath: string, data: BinData): Task;
  UploadBinary(remotePath: string, data: ArrayBufferView): boolean;
  /** `UploadBinary` as a task. `GetResultBool()` of the task gives the result. */
  UploadBinaryAsync(remotePath: string, data: ArrayBufferView): Task;
  UploadBinaryEncoded(remotePath: string, encoded: string, encoding: string): boolean;
  /** `UploadBinaryEncoded` as a task. `GetResultBool()` of the task gives the result. */
  UploadBinaryEncodedAsync(remotePath: string, encoded: string, encoding: string): Task;
  UploadFile(localPath: string, remotePath: string): boolean;
  /** `UploadFile` as a task. `GetResultBool()` of the task gives the result. */
  UploadFileAsync(localPath: string, remotePath: string): Task;
  UploadString(remotePath: string, text: string, charset: string): boolean;
  /** `UploadString` as a task. `GetResultBool()` of the task gives the result. */
  UploadStringAsync(remotePath: string, text: string, charset: string): Task;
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

export class ServerSentEvent extends TolvaneObject {
  readonly Data: string;
  readonly EventName: string;
  readonly LastEventId: string;
  readonly Retry: number;
  LoadEvent(text: string): boolean;
}

export class Socket extends ReportingObject {
  AbortCurrent: boolean;
  readonly AcceptFailReason: number;
  BandwidthThrottleDown: number;
  BandwidthThrottleUp: number;
  BigEndian: boolean;
  ClientIpAddress: string;
  ClientPort: number;
  readonly ConnectFailReason: number;
  DebugConnectDelayMs: number;
  DebugDnsDelayMs: number;
  readonly ElapsedSeconds: number;
  HeartbeatMs: number;
  HttpProxyAuthMethod: string;
  HttpProxyDomain: string;
  HttpProxyForHttp: boolean;
  HttpProxyHostname: string;
  HttpProxyPassword: string;
  HttpProxyPort: number;
  HttpProxyUsername: string;
  readonly IsConnected: boolean;
  KeepAlive: boolean;
  KeepSessionLog: boolean;
  readonly LastMethodFailed: boolean;
  ListenIpv6: boolean;
  readonly ListenPort: number;
  readonly LocalIpAddress: string;
  readonly LocalPort: number;
  MaxReadIdleMs: number;
  MaxSendIdleMs: number;
  readonly MyIpAddress: string;
  readonly NumReceivedClientCerts: number;
  readonly NumSocketsInSet: number;
  readonly NumSslAcceptableClientCAs: number;
  readonly ObjectId: number;
  PercentDoneScale: number;
  PreferIpv6: boolean;
  ReceivedCount: number;
  ReceivedInt: number;
  readonly ReceiveFailReason: number;
  ReceivePacketSize: number;
  readonly RemoteIpAddress: string;
  readonly RemotePort: number;
  RequireSslCertVerify: boolean;
  SelectorIndex: number;
  SelectorReadIndex: number;
  SelectorWriteIndex: number;
  readonly SendFailReason: number;
  SendPacketSize: number;
  readonly SessionLog: string;
  SessionLogEncoding: string;
  SocksHostname: string;
  SocksPassword: string;
  SocksPort: number;
  SocksUsername: string;
  SocksVersion: number;
  SoRcvBuf: number;
  SoReuseAddr: boolean;
  SoSndBuf: number;
  Ssl: boolean;
  SslAllowedCiphers: string;
  SslProtocol: string;
  StringCharset: string;
  TcpNoDelay: boolean;
  readonly TlsCipherSuite: string;
  TlsPinSet: string;
  readonly TlsVersion: string;
  UserData: string;
  AcceptNextConnection(maxWaitMs: number): Socket | null;
  /** `AcceptNextConnection` as a task. `LoadTaskResult(task)` of a new `Socket` takes the result. */
  AcceptNextConnectionAsync(maxWaitMs: number): Task;
  AddSslAcceptableClientCaDn(name: string): boolean;
  BindAndListen(port: number, backlog: number): boolean;
  /** `BindAndListen` as a task. `GetResultBool()` of the task gives the result. */
  BindAndListenAsync(port: number, backlog: number): Task;
  BindAndListenPortRange(firstPort: number, lastPort: number, backlog: number): number;
  /** `BindAndListenPortRange` as a task. `GetResultInt()` of the task gives the result. */
  BindAndListenPortRangeAsync(firstPort: number, lastPort: number, backlog: number): Task;
  BuildHttpGetRequest(url: string): string | null;
  CheckWriteable(maxWaitMs: number): number;
  /** `CheckWriteable` as a task. `GetResultInt()` of the task gives the result. */
  CheckWriteableAsync(maxWaitMs: number): Task;
  ClearSessionLog(): void;
  CloneSocket(): Socket | null;
  Close(maxWaitMs: number): boolean;
  /** `Close` as a task. `GetResultBool()` of the task gives the result. */
  CloseAsync(maxWaitMs: number): Task;
  Connect(host: string, port: number, tls: boolean, maxWaitMs: number): boolean;
  /** `Connect` as a task. `GetResultBool()` of the task gives the result. */
  ConnectAsync(host: string, port: number, tls: boolean, maxWaitMs: number): Task;
  ConvertFromSsl(): boolean;
  /** `ConvertFromSsl` as a task. `GetResultBool()` of the task gives the result. */
  ConvertFromSslAsync(): Task;
  ConvertToSsl(): boolean;
  /** `ConvertToSsl` as a task. `GetResultBool()` of the task gives the result. */
  ConvertToSslAsync(): Task;
  DnsCacheClear(): void;
  DnsLookup(host: string, maxWaitMs: number): string | null;
  /** `DnsLookup` as a task. `GetResultString()` of the task gives the result. */
  DnsLookupAsync(host: string, maxWaitMs: number): Task;
  GetMyCert(): Cert | null;
  GetReceivedClientCert(index: number): Cert | null;
  GetSslAcceptableClientCaDn(index: number): string | null;
  GetSslServerCert(): Cert | null;
  InitSslServer(cert: Cert): boolean;
  /** Takes over the object that a finished task has made; `LastMethodSuccess` stays false. */
  LoadTaskResult(task: Task): void;
  PollDataAvailable(): boolean;
  /** `PollDataAvailable` as a task. `GetResultBool()` of the task gives the result. */
  PollDataAvailableAsync(): Task;
  ReceiveBd(out: BinData): boolean;
  /** `ReceiveBd` as a task. `GetResultBool()` of the task gives the result. */
  ReceiveBdAsync(out: BinData): Task;
  ReceiveBdN(n: number, out: BinData): boolean;
  /** `ReceiveBdN` as a task. `GetResultBool()` of the task gives the result. */
  ReceiveBdNAsync(n: number, out: BinData): Task;
  ReceiveByte(isUnsigned: boolean): boolean;
  /** `ReceiveByte` as a task. `GetResultBool()` of the task gives the result. */
  ReceiveByteAsync(isUnsigned: boolean): Task;
  ReceiveBytes(): Buffer;
  /** `ReceiveBytes` as a task. `GetResultBytes()` of the task gives the result. */
  ReceiveBytesAsync(): Task;
  ReceiveBytesENC(encoding: string): string | null;
  /** `ReceiveBytesENC` as a task. `GetResultString()` of the task gives the result. */
  ReceiveBytesENCAsync(encoding: string): Task;
  ReceiveBytesN(n: number): Buffer;
  /** `ReceiveBytesN` as a task. `GetResultBytes()` of the task gives the result. */
  ReceiveBytesNAsync(n: number): Task;
  ReceiveBytesToFile(path: string): boolean;
  /** `ReceiveBytesToFile` as a task. `GetResultBool()` of the task gives the result. */
  ReceiveBytesToFileAsync(path: string): Task;
  ReceiveCount(): number;
  /** `ReceiveCount` as a task. `GetResultInt()` of the task gives the result. */
  ReceiveCountAsync(): Task;
  ReceiveInt16(bigEndian: boolean, isUnsigned: boolean): boolean;
  /** `ReceiveInt16` as a task. `GetResultBool()` of the task gives the result. */
  ReceiveInt16Async(bigEndian: boolean, isUnsigned: boolean): Task;
  ReceiveInt32(bigEndian: boolean): boolean;
  /** `ReceiveInt32` as a task. `GetResultBool()` of the task gives the result. */
  ReceiveInt32Async(bigEndian: boolean): Task;
  ReceiveNBytesENC(n: number, encoding: string): string | null;
  /** `ReceiveNBytesENC` as a task. `GetResultString()` of the task gives the result. */
  ReceiveNBytesENCAsync(n: number, encoding: string): Task;
  ReceiveSb(out: StringBuilder): boolean;
  /** `ReceiveSb` as a task. `GetResultBool()` of the task gives the result. */
  ReceiveSbAsync(out: StringBuilder): Task;
  ReceiveString(): string | null;
  /** `ReceiveString` as a task. `GetResultString()` of the task gives the result. */
  ReceiveStringAsync(): Task;
  ReceiveStringMaxN(maxBytes: number): string | null;
  /** `ReceiveStringMaxN` as a task. `GetResultString()` of the task gives the result. */
  ReceiveStringMaxNAsync(maxBytes: number): Task;
  ReceiveStringUntilByte(last: number): string | null;
  /** `ReceiveStringUntilByte` as a task. `GetResultString()` of the task gives the result. */
  ReceiveStringUntilByteAsync(last: number): Task;
  ReceiveToCRLF(): string | null;
  /** `ReceiveToCRLF` as a task. `GetResultString()` of the task gives the result. */
  ReceiveToCRLFAsync(): Task;
  ReceiveUntilByte(last: number): Buffer;
  /** `ReceiveUntilByte` as a task. `GetResultBytes()` of the task gives the result. */
  ReceiveUntilByteAsync(last: number): Task;
  ReceiveUntilByteBd(last: number, out: BinData): boolean;
  /** `ReceiveUntilByteBd` as a task. `GetResultBool()` of the task gives the result. */
  ReceiveUntilByteBdAsync(last: number, out: BinData): Task;
  ReceiveUntilMatch(match: string): string | null;
  /** `ReceiveUntilMatch` as a task. `GetResultString()` of the task gives the result. */
  ReceiveUntilMatchAsync(match: string): Task;
  SelectForReading(timeoutMs: number): number;
  /** `SelectForReading` as a task. `GetResultInt()` of the task gives the result. */
  SelectForReadingAsync(timeoutMs: number): Task;
  SelectForWriting(timeoutMs: number): number;
  /** `SelectForWriting` as a task. `GetResultInt()` of the task gives the result. */
  SelectForWritingAsync(timeoutMs: number): Task;
  SendBd(data: BinData, offset: number, n: number): boolean;
  /** `SendBd` as a task. `GetResultBool()` of the task gives the result. */
  SendBdAsync(data: BinData, offset: number, n: number): Task;
  SendByte(value: number): boolean;
  /** `SendByte` as a task. `GetResultBool()` of the task gives the result. */
  SendByteAsync(value: number): Task;
  SendBytes(data: ArrayBufferView): boolean;
  /** `SendBytes` as a task. `GetResultBool()` of the task gives the result. */
  SendBytesAsync(data: ArrayBufferView): Task;
  SendBytesENC(encoded: string, encoding: string): boolean;
  /** `SendBytesENC` as a task. `GetResultBool()` of the task gives the result. */
  SendBytesENCAsync(encoded: string, encoding: string): Task;
  SendCount(count: number): boolean;
  /** `SendCount` as a task. `GetResultBool()` of the task gives the result. */
  SendCountAsync(count: number): Task;
  SendInt16(value: number, bigEndian: boolean): boolean;
  /** `SendInt16` as a task. `GetResultBool()` of the task gives the result. */
  SendInt16Async(value: number, bigEndian: boolean): Task;
  SendInt32(value: number, bigEndian: boolean): boolean;
  /** `SendInt32` as a task. `GetResultBool()` of the task gives the result. */
  SendInt32Async(value: number, bigEndian: boolean): Task;
  SendSb(text: StringBuilder): boolean;
  /** `SendSb` as a task. `GetResultBool()` of the task gives the result. */
  SendSbAsync(text: StringBuilder): Task;
  SendString(text: string): boolean;
  /** `SendString` as a task. `GetResultBool()` of the task gives the result. */
  SendStringAsync(text: string): Task;
  SendWakeOnLan(macHex: string, port: number, broadcastIp: string): boolean;
  SendWakeOnLan2(macHex: string, port: number, broadcastIp: string, passwordHex: string): boolean;
  SetSslClientCert(cert: Cert): boolean;
  SetSslClientCertPem(pemOrPath: string, password: string): boolean;
  SetSslClientCertPfx(path: string, password: string): boolean;
  SleepMs(ms: number): void;
  SshAuthenticatePk(login: string, key: SshKey): boolean;
  /** `SshAuthenticatePk` as a task. `GetResultBool()` of the task gives the result. */
  SshAuthenticatePkAsync(login: string, key: SshKey): Task;
  SshAuthenticatePw(login: string, password: string): boolean;
  /** `SshAuthenticatePw` as a task. `GetResultBool()` of the task gives the result. */
  SshAuthenticatePwAsync(login: string, password: string): Task;
  SshCloseTunnel(): boolean;
  /** `SshCloseTunnel` as a task. `GetResultBool()` of the task gives the result. */
  SshCloseTunnelAsync(): Task;
  SshOpenChannel(host: string, port: number, tls: boolean, maxWaitMs: number): Socket | null;
  /** `SshOpenChannel` as a task. `LoadTaskResult(task)` of a new `Socket` takes the result. */
  SshOpenChannelAsync(host: string, port: number, tls: boolean, maxWaitMs: number): Task;
  SshOpenTunnel(host: string, port: number): boolean;
  /** `SshOpenTunnel` as a task. `GetResultBool()` of the task gives the result. */
  SshOpenTunnelAsync(host: string, port: number): Task;
  StartTiming(): void;
  TakeConnection(socket: Socket): boolean;
  TakeSocket(socket: Socket): boolean;
  TlsRenegotiate(): boolean;
  /** `TlsRenegotiate` as a task. `GetResultBool()` of the task gives the result. */
  TlsRenegotiateAsync(): Task;
  UseSsh(ssh: Ssh): boolean;
}

export class Spider extends ReportingObject {
  AbortCurrent: boolean;
  AvoidHttps: boolean;
  CacheDir: string;
  ChopAtQuery: boolean;
  ConnectTimeout: number;
  readonly Domain: string;
  FetchFromCache: boolean;
  HeartbeatMs: number;
  readonly LastFromCache: boolean;
  readonly LastHtml: string;
  readonly LastHtmlDescription: string;
  readonly LastHtmlKeywords: string;
  readonly LastHtmlTitle: string;
  readonly LastModDateStr: string;
  readonly LastUrl: string;
  MaxResponseSize: number;
  MaxUrlLen: number;
  readonly NumAvoidPatterns: number;
  readonly NumFailed: number;
  readonly NumOutboundLinks: number;
  readonly NumSpidered: number;
  readonly NumUnspidered: number;
  PreferIpv6: boolean;
  ProxyDomain: string;
  ProxyLogin: string;
  ProxyPassword: string;
  ProxyPort: number;
  ReadTimeout: number;
  UpdateCache: boolean;
  UserAgent: string;
  WindDownCount: number;
  AddAvoidOutboundLinkPattern(pattern: string): void;
  AddAvoidPattern(pattern: string): void;
  AddMustMatchPattern(pattern: string): void;
  AddUnspidered(url: string): void;
  CanonicalizeUrl(url: string): string | null;
  ClearFailedUrls(): void;
  ClearOutboundLinks(): void;
  ClearSpideredUrls(): void;
  CrawlNext(): boolean;
  /** `CrawlNext` as a task. `GetResultBool()` of the task gives the result. */
  CrawlNextAsync(): Task;
  FetchRobotsText(): string | null;
  /** `FetchRobotsText` as a task. `GetResultString()` of the task gives the result. */
  FetchRobotsTextAsync(): Task;
  GetAvoidPattern(index: number): string | null;
  GetBaseDomain(domain: string): string | null;
  GetFailedUrl(index: number): string | null;
  GetOutboundLink(index: number): string | null;
  GetSpideredUrl(index: number): string | null;
  GetUnspideredUrl(index: number): string | null;
  GetUrlDomain(url: string): string | null;
  Initialize(domainOrUrl: string): void;
  RecrawlLast(): boolean;
  /** `RecrawlLast` as a task. `GetResultBool()` of the task gives the result. */
  RecrawlLastAsync(): Task;
  SkipUnspidered(index: number): void;
  SleepMs(ms: number): void;
}

export class Ssh extends ReportingObject {
  AbortCurrent: boolean;
  readonly AuthFailReason: number;
  CaretControl: boolean;
  readonly ChannelOpenFailCode: number;
  readonly ChannelOpenFailReason: string;
  ClientIdentifier: string;
  ClientIpAddress: string;
  ClientPort: number;
  ConnectTimeoutMs: number;
  readonly DisconnectCode: number;
  readonly DisconnectReason: string;
  EnableCompression: boolean;
  ForceCipher: string;
  HeartbeatMs: number;
  HostKeyAlg: string;
  readonly HostKeyFingerprint: string;
  HttpProxyAuthMethod: string;
  HttpProxyDomain: string;
  HttpProxyHostname: string;
  HttpProxyPassword: string;
  HttpProxyPort: number;
  HttpProxyUsername: string;
  IdleTimeoutMs: number;
  readonly IsConnected: boolean;
  KeepSessionLog: boolean;
  MaxPacketSize: number;
  readonly NumOpenChannels: number;
  readonly PasswordChangeRequested: boolean;
  PreferIpv6: boolean;
  ReadTimeoutMs: number;
  ReqExecCharset: string;
  readonly ServerIdentifier: string;
  readonly SessionLog: string;
  SocksHostname: string;
  SocksPassword: string;
  SocksPort: number;
  SocksUsername: string;
  SocksVersion: number;
  SoRcvBuf: number;
  SoSndBuf: number;
  StderrToStdout: boolean;
  StripColorCodes: boolean;
  TcpNoDelay: boolean;
  UncommonOptions: string;
  UserAuthBanner: string;
  AuthenticatePk(login: string, key: SshKey): boolean;
  /** `AuthenticatePk` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticatePkAsync(login: string, key: SshKey): Task;
  AuthenticatePw(login: string, password: string): boolean;
  /** `AuthenticatePw` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticatePwAsync(login: string, password: string): Task;
  AuthenticatePwPk(login: string, password: string, key: SshKey): boolean;
  /** `AuthenticatePwPk` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticatePwPkAsync(login: string, password: string, key: SshKey): Task;
  AuthenticateSecPw(login: SecureString, password: SecureString): boolean;
  /** `AuthenticateSecPw` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticateSecPwAsync(login: SecureString, password: SecureString): Task;
  AuthenticateSecPwPk(login: SecureString, password: SecureString, key: SshKey): boolean;
  /** `AuthenticateSecPwPk` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticateSecPwPkAsync(login: SecureString, password: SecureString, key: SshKey): Task;
  ChannelIsOpen(channel: number): boolean;
  ChannelPoll(channel: number, maxWaitMs: number): number;
  /** `ChannelPoll` as a task. `GetResultInt()` of the task gives the result. */
  ChannelPollAsync(channel: number, maxWaitMs: number): Task;
  ChannelRead(channel: number): number;
  /** `ChannelRead` as a task. `GetResultInt()` of the task gives the result. */
  ChannelReadAsync(channel: number): Task;
  ChannelReadAndPoll(channel: number, pollMs: number): number;
  /** `ChannelReadAndPoll` as a task. `GetResultInt()` of the task gives the result. */
  ChannelReadAndPollAsync(channel: number, pollMs: number): Task;
  ChannelReadAndPoll2(channel: number, pollMs: number, maxBytes: number): number;
  /** `ChannelReadAndPoll2` as a task. `GetResultInt()` of the task gives the result. */
  ChannelReadAndPoll2Async(channel: number, pollMs: number, maxBytes: number): Task;
  ChannelReceivedClose(channel: number): boolean;
  ChannelReceivedEof(channel: number): boolean;
  ChannelReceivedExitStatus(channel: number): boolean;
  ChannelReceiveToClose(channel: number): boolean;
  /** `ChannelReceiveToClose` as a task. `GetResultBool()` of the task gives the result. */
  ChannelReceiveToCloseAsync(channel: number): Task;
  ChannelReceiveUntilMatch(channel: number, text: string, charset: string, caseSensitive: boolean): boolean;
  /** `ChannelReceiveUntilMatch` as a task. `GetResultBool()` of the task gives the result. */
  ChannelReceiveUntilMatchAsync(channel: number, text: string, charset: string, caseSensitive: boolean): Task;
  ChannelReceiveUntilMatchN(channel: number, texts: StringArray, charset: string, caseSensitive: boolean): boolean;
  /** `ChannelReceiveUntilMatchN` as a task. `GetResultBool()` of the task gives the result. */
  ChannelReceiveUntilMatchNAsync(channel: number, texts: StringArray, charset: string, caseSensitive: boolean): Task;
  ChannelRelease(channel: number): void;
  ChannelSendClose(channel: number): boolean;
  /** `ChannelSendClose` as a task. `GetResultBool()` of the task gives the result. */
  ChannelSendCloseAsync(channel: number): Task;
  ChannelSendData(channel: number, bytes: ArrayBufferView): boolean;
  /** `ChannelSendData` as a task. `GetResultBool()` of the task gives the result. */
  ChannelSendDataAsync(channel: number, bytes: ArrayBufferView): Task;
  ChannelSendEof(channel: number): boolean;
  /** `ChannelSendEof` as a task. `GetResultBool()` of the task gives the result. */
  ChannelSendEofAsync(channel: number): Task;
  ChannelSendString(channel: number, text: string, charset: string): boolean;
  /** `ChannelSendString` as a task. `GetResultBool()` of the task gives the result. */
  ChannelSendStringAsync(channel: number, text: string, charset: string): Task;
  CheckConnection(): boolean;
  ClearTtyModes(): void;
  Connect(host: string, port: number): boolean;
  /** `Connect` as a task. `GetResultBool()` of the task gives the result. */
  ConnectAsync(host: string, port: number): Task;
  ConnectThroughSsh(ssh: Ssh, host: string, port: number): boolean;
  /** `ConnectThroughSsh` as a task. `GetResultBool()` of the task gives the result. */
  ConnectThroughSshAsync(ssh: Ssh, host: string, port: number): Task;
  ContinueKeyboardAuth(response: string): string | null;
  /** `ContinueKeyboardAuth` as a task. `GetResultString()` of the task gives the result. */
  ContinueKeyboardAuthAsync(response: string): Task;
  Disconnect(): void;
  GetChannelExitStatus(channel: number): number;
  GetChannelNumber(index: number): number;
  GetChannelType(index: number): string | null;
  GetReceivedData(channel: number): Buffer;
  GetReceivedDataN(channel: number, maxBytes: number): Buffer;
  GetReceivedNumBytes(channel: number): number;
  GetReceivedStderr(channel: number): Buffer;
  GetReceivedStderrText(channel: number, charset: string): string | null;
  GetReceivedText(channel: number, charset: string): string | null;
  GetReceivedTextS(channel: number, last: string, charset: string): string | null;
  OpenCustomChannel(type: string): number;
  /** `OpenCustomChannel` as a task. `GetResultInt()` of the task gives the result. */
  OpenCustomChannelAsync(type: string): Task;
  OpenDirectTcpIpChannel(host: string, port: number): number;
  /** `OpenDirectTcpIpChannel` as a task. `GetResultInt()` of the task gives the result. */
  OpenDirectTcpIpChannelAsync(host: string, port: number): Task;
  OpenSessionChannel(): number;
  /** `OpenSessionChannel` as a task. `GetResultInt()` of the task gives the result. */
  OpenSessionChannelAsync(): Task;
  PeekReceivedText(channel: number, charset: string): string | null;
  QuickCmdCheck(maxWaitMs: number): number;
  /** `QuickCmdCheck` as a task. `GetResultInt()` of the task gives the result. */
  QuickCmdCheckAsync(maxWaitMs: number): Task;
  QuickCmdSend(command: string): number;
  /** `QuickCmdSend` as a task. `GetResultInt()` of the task gives the result. */
  QuickCmdSendAsync(command: string): Task;
  QuickCommand(command: string, charset: string): string | null;
  /** `QuickCommand` as a task. `GetResultString()` of the task gives the result. */
  QuickCommandAsync(command: string, charset: string): Task;
  QuickShell(): number;
  /** `QuickShell` as a task. `GetResultInt()` of the task gives the result. */
  QuickShellAsync(): Task;
  ReKey(): boolean;
  /** `ReKey` as a task. `GetResultBool()` of the task gives the result. */
  ReKeyAsync(): Task;
  SendIgnore(): boolean;
  /** `SendIgnore` as a task. `GetResultBool()` of the task gives the result. */
  SendIgnoreAsync(): Task;
  SendReqExec(channel: number, command: string): boolean;
  /** `SendReqExec` as a task. `GetResultBool()` of the task gives the result. */
  SendReqExecAsync(channel: number, command: string): Task;
  SendReqPty(channel: number, type: string, cols: number, rows: number, pixelWidth: number, pixelHeight: number): boolean;
  /** `SendReqPty` as a task. `GetResultBool()` of the task gives the result. */
  SendReqPtyAsync(channel: number, type: string, cols: number, rows: number, pixelWidth: number, pixelHeight: number): Task;
  SendReqSetEnv(channel: number, name: string, value: string): boolean;
  /** `SendReqSetEnv` as a task. `GetResultBool()` of the task gives the result. */
  SendReqSetEnvAsync(channel: number, name: string, value: string): Task;
  SendReqShell(channel: number): boolean;
  /** `SendReqShell` as a task. `GetResultBool()` of the task gives the result. */
  SendReqShellAsync(channel: number): Task;
  SendReqSignal(channel: number, name: string): boolean;
  /** `SendReqSignal` as a task. `GetResultBool()` of the task gives the result. */
  SendReqSignalAsync(channel: number, name: string): Task;
  SendReqSubsystem(channel: number, name: string): boolean;
  /** `SendReqSubsystem` as a task. `GetResultBool()` of the task gives the result. */
  SendReqSubsystemAsync(channel: number, name: string): Task;
  SendReqWindowChange(channel: number, cols: number, rows: number, pixelWidth: number, pixelHeight: number): boolean;
  /** `SendReqWindowChange` as a task. `GetResultBool()` of the task gives the result. */
  SendReqWindowChangeAsync(channel: number, cols: number, rows: number, pixelWidth: number, pixelHeight: number): Task;
  SendReqX11Forwarding(channel: number, single: boolean, protocol: string, cookie: string, screen: number): boolean;
  /** `SendReqX11Forwarding` as a task. `GetResultBool()` of the task gives the result. */
  SendReqX11ForwardingAsync(channel: number, single: boolean, protocol: string, cookie: string, screen: number): Task;
  SendReqXonXoff(channel: number, clientCanDo: boolean): boolean;
  /** `SendReqXonXoff` as a task. `GetResultBool()` of the task gives the result. */
  SendReqXonXoffAsync(channel: number, clientCanDo: boolean): Task;
  SetTtyMode(name: string, value: number): boolean;
  StartKeyboardAuth(login: string): string | null;
  /** `StartKeyboardAuth` as a task. `GetResultString()` of the task gives the result. */
  StartKeyboardAuthAsync(login: string): Task;
  WaitForChannelMessage(maxWaitMs: number): number;
  /** `WaitForChannelMessage` as a task. `GetResultInt()` of the task gives the result. */
  WaitForChannelMessageAsync(maxWaitMs: number): Task;
}

export class SshKey extends LoggingObject {
  Comment: string;
  readonly IsDsaKey: boolean;
  readonly IsPrivateKey: boolean;
  readonly IsRsaKey: boolean;
  Password: string;
  FromOpenSshPrivateKey(text: string): boolean;
  FromOpenSshPublicKey(line: string): boolean;
  FromPuttyPrivateKey(text: string): boolean;
  FromRfc4716PublicKey(text: string): boolean;
  FromXml(text: string): boolean;
  GenerateDsaKey(bits: number): boolean;
  GenerateRsaKey(bits: number, exponent: number): boolean;
  GenFingerprint(): string | null;
  LoadText(path: string): string | null;
  SaveText(text: string, path: string): boolean;
  ToOpenSshPrivateKey(encrypt: boolean): string | null;
  ToOpenSshPublicKey(): string | null;
  ToPuttyPrivateKey(encrypt: boolean): string | null;
  ToRfc4716PublicKey(): string | null;
  ToXml(): string | null;
}

export class SshTunnel extends ReportingObject {
  AbortCurrent: boolean;
  AcceptLog: string;
  AcceptLogPath: string;
  ConnectTimeoutMs: number;
  DestHostname: string;
  DestPort: number;
  DynamicPortForwarding: boolean;
  readonly HostKeyFingerprint: string;
  HttpProxyAuthMethod: string;
  HttpProxyDomain: string;
  HttpProxyHostname: string;
  HttpProxyPassword: string;
  HttpProxyPort: number;
  HttpProxyUsername: string;
  IdleTimeoutMs: number;
  InboundSocksPassword: string;
  InboundSocksUsername: string;
  readonly IsAccepting: boolean;
  KeepAcceptLog: boolean;
  KeepTunnelLog: boolean;
  ListenBindIpAddress: string;
  readonly ListenPort: number;
  OutboundBindIpAddress: string;
  OutboundBindPort: number;
  PreferIpv6: boolean;
  SocksHostname: string;
  SocksPassword: string;
  SocksPort: number;
  SocksUsername: string;
  SocksVersion: number;
  SoRcvBuf: number;
  SoSndBuf: number;
  TcpNoDelay: boolean;
  TunnelLog: string;
  TunnelLogPath: string;
  UncommonOptions: string;
  AuthenticatePk(login: string, key: SshKey): boolean;
  /** `AuthenticatePk` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticatePkAsync(login: string, key: SshKey): Task;
  AuthenticatePw(login: string, password: string): boolean;
  /** `AuthenticatePw` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticatePwAsync(login: string, password: string): Task;
  AuthenticatePwPk(login: string, password: string, key: SshKey): boolean;
  /** `AuthenticatePwPk` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticatePwPkAsync(login: string, password: string, key: SshKey): Task;
  AuthenticateSecPw(login: SecureString, password: SecureString): boolean;
  /** `AuthenticateSecPw` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticateSecPwAsync(login: SecureString, password: SecureString): Task;
  AuthenticateSecPwPk(login: SecureString, password: SecureString, key: SshKey): boolean;
  /** `AuthenticateSecPwPk` as a task. `GetResultBool()` of the task gives the result. */
  AuthenticateSecPwPkAsync(login: SecureString, password: SecureString, key: SshKey): Task;
  BeginAccepting(port: number): boolean;
  /** `BeginAccepting` as a task. `GetResultBool()` of the task gives the result. */
  BeginAcceptingAsync(port: number): Task;
  CloseTunnel(wait: boolean): boolean;
  Connect(host: string, port: number): boolean;
  /** `Connect` as a task. `GetResultBool()` of the task gives the result. */
  ConnectAsync(host: string, port: number): Task;
  ConnectThroughSsh(ssh: Ssh, host: string, port: number): boolean;
  /** `ConnectThroughSsh` as a task. `GetResultBool()` of the task gives the result. */
  ConnectThroughSshAsync(ssh: Ssh, host: string, port: number): Task;
  DisconnectAllClients(wait: boolean): boolean;
  GetCurrentState(): string | null;
  IsSshConnected(): boolean;
  StopAccepting(wait: boolean): boolean;
}

export class Stream extends ReportingObject {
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
  HeartbeatMs: number;
  MatchCaseSensitive: boolean;
  MustMatch: string;
  MustNotMatch: string;
  NoAbsolutePaths: boolean;
  readonly NumDirRoots: number;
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
  SleepMs(ms: number): void;
}

export class TaskChain extends LoggingObject {
  readonly Finished: boolean;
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
  AbortCurrent: boolean;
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

export class Upload extends ReportingObject {
  AbortCurrent: boolean;
  BandwidthThrottleUp: number;
  ChunkSize: number;
  ClientIpAddress: string;
  Expect100Continue: boolean;
  HeartbeatMs: number;
  Hostname: string;
  IdleTimeoutMs: number;
  Login: string;
  readonly NumBytesSent: number;
  Password: string;
  Path: string;
  PercentDoneScale: number;
  readonly PercentUploaded: number;
  Port: number;
  PreferIpv6: boolean;
  ProxyDomain: string;
  ProxyLogin: string;
  ProxyPassword: string;
  ProxyPort: number;
  readonly ResponseBody: Buffer;
  readonly ResponseHeader: string;
  readonly ResponseStatus: number;
  Ssl: boolean;
  SslAllowedCiphers: string;
  SslProtocol: string;
  TlsPinSet: string;
  readonly TotalUploadSize: number;
  readonly UploadInProgress: boolean;
  readonly UploadSuccess: boolean;
  AbortUpload(): void;
  AddCustomHeader(name: string, value: string): void;
  AddFileReference(name: string, path: string): void;
  AddParam(name: string, value: string): void;
  BeginUpload(): boolean;
  BlockingUpload(): boolean;
  /** `BlockingUpload` as a task. `GetResultBool()` of the task gives the result. */
  BlockingUploadAsync(): Task;
  ClearFileReferences(): void;
  ClearParams(): void;
  SleepMs(ms: number): void;
  UploadToMemory(): Buffer;
}

export class Url extends TolvaneObject {
  readonly Frag: string;
  readonly Host: string;
  readonly HostType: string;
  readonly Login: string;
  readonly Password: string;
  readonly Path: string;
  readonly PathWithQueryParams: string;
  readonly Port: number;
  readonly Query: string;
  readonly Ssl: boolean;
  ParseUrl(url: string): boolean;
}

export class WebSocket extends ReportingObject {
  CloseAutoRespond: boolean;
  readonly CloseReason: string;
  readonly CloseReceived: boolean;
  readonly CloseStatusCode: number;
  readonly FinalFrame: boolean;
  readonly FrameDataLen: number;
  readonly FrameOpcode: string;
  readonly FrameOpcodeInt: number;
  IdleTimeoutMs: number;
  readonly IsConnected: boolean;
  readonly NeedSendPong: boolean;
  PingAutoRespond: boolean;
  PongAutoConsume: boolean;
  readonly PongConsumed: boolean;
  readonly ReadFrameFailReason: number;
  AddClientHeaders(): boolean;
  CloseConnection(): boolean;
  GetFrameData(): string | null;
  GetFrameDataBd(out: BinData): boolean;
  GetFrameDataSb(out: StringBuilder): boolean;
  PollDataAvailable(): boolean;
  ReadFrame(): boolean;
  /** `ReadFrame` as a task. `GetResultBool()` of the task gives the result. */
  ReadFrameAsync(): Task;
  SendClose(includeStatus: boolean, statusCode: number, reason: string): boolean;
  /** `SendClose` as a task. `GetResultBool()` of the task gives the result. */
  SendCloseAsync(includeStatus: boolean, statusCode: number, reason: string): Task;
  SendFrame(text: string, isFinal: boolean): boolean;
  /** `SendFrame` as a task. `GetResultBool()` of the task gives the result. */
  SendFrameAsync(text: string, isFinal: boolean): Task;
  SendFrameBd(bytes: BinData, isFinal: boolean): boolean;
  /** `SendFrameBd` as a task. `GetResultBool()` of the task gives the result. */
  SendFrameBdAsync(bytes: BinData, isFinal: boolean): Task;
  SendFrameSb(text: StringBuilder, isFinal: boolean): boolean;
  /** `SendFrameSb` as a task. `GetResultBool()` of the task gives the result. */
  SendFrameSbAsync(text: StringBuilder, isFinal: boolean): Task;
  SendPing(text: string): boolean;
  /** `SendPing` as a task. `GetResultBool()` of the task gives the result. */
  SendPingAsync(text: string): Task;
  SendPong(): boolean;
  /** `SendPong` as a task. `GetResultBool()` of the task gives the result. */
  SendPongAsync(): Task;
  UseConnection(rest: Rest): boolean;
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
  HeartbeatMs: number;
  IgnoreAccessDenied: boolean;
  readonly NumEntries: number;
  OemCodePage: number;
  OverwriteExisting: boolean;
  PasswordProtect: boolean;
  PathPrefix: string;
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
