// Written by tools/types from the headers under src/. Don't edit it.
//
// A method that fails gives false or null, and LastErrorText says why. One that gives bytes always gives a Buffer: ask
// LastMethodSuccess. docs/classes.md tells what is common to all classes.
/// <reference types="node" />
export {};
type Bytes = ReturnType<typeof Buffer.from>;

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

/**
 * What classes have whose long calls report progress. The functions serve blocking calls, not tasks. One that was
 * set stays until another or `null` takes its place.
 */
declare abstract class ReportingObject extends LoggingObject {
  /**
   * Called during long calls: every `HeartbeatMs` milliseconds, or 100 in classes without it. The call ends if it
   * returns a true value, other than a promise, or throws.
   */
  AbortCheck: (() => unknown) | null;
  /**
   * Called during long calls with the part that is done, from 0 to `PercentDoneScale`. The call ends if it returns
   * `true` or throws.
   */
  PercentDone: ((percent: number) => unknown) | null;
  /** Called during long calls with what happens: a name, such as that of an event, and a value. */
  ProgressInfo: ((name: string, value: string) => unknown) | null;
}

/** A value in ASN.1, the form of keys and certificates, with the values in it. */
export class Asn extends LoggingObject {
  /** The value of a BOOLEAN. */
  BoolValue: boolean;
  /** Whether other values can be in it. */
  readonly Constructed: boolean;
  /** The content as text. */
  ContentStr: string;
  /** The value of an INTEGER. */
  IntValue: number;
  /** How many values are in it. */
  readonly NumSubItems: number;
  /** The type, such as `sequence` or `octets`. */
  readonly Tag: string;
  /** The type as a number. */
  readonly TagValue: number;
  /** Appends an INTEGER from its bytes as encoded text. */
  AppendBigInt(encoded: string, encoding: string): boolean;
  /** Appends a BIT STRING from encoded text. */
  AppendBits(encoded: string, encoding: string): boolean;
  /** Appends a BOOLEAN. */
  AppendBool(value: boolean): boolean;
  /** Appends an empty value with a tag of its own, to be filled. */
  AppendContextConstructed(tag: number): boolean;
  /** Appends a value with a tag of its own, from encoded text. */
  AppendContextPrimitive(tag: number, encoded: string, encoding: string): boolean;
  /** Appends an INTEGER. */
  AppendInt(value: number): boolean;
  /** Appends a NULL. */
  AppendNull(): boolean;
  /** Appends an OCTET STRING from encoded text. */
  AppendOctets(encoded: string, encoding: string): boolean;
  /** Appends an OBJECT IDENTIFIER, such as `2.5.4.3`. */
  AppendOid(oid: string): boolean;
  /** Appends an empty SEQUENCE. */
  AppendSequence(): boolean;
  /** Appends an empty SEQUENCE, and moves this object there. */
  AppendSequence2(): boolean;
  /** Appends an empty SEQUENCE and gives it. */
  AppendSequenceR(): Asn | null;
  /** Appends an empty SET. */
  AppendSet(): boolean;
  /** Appends an empty SET, and moves this object there. */
  AppendSet2(): boolean;
  /** Appends an empty SET and gives it. */
  AppendSetR(): Asn | null;
  /** Appends a text of the type `utf8`, `ia5`, `printable`, `t61`, `visible`, `numeric`, `bmp` or `universal`. */
  AppendString(type: string, text: string): boolean;
  /** Appends a time: the format is `utc`, and the time `YYMMDDhhmmssZ` or `now`. */
  AppendTime(format: string, time: string): boolean;
  /** All of it as XML. */
  AsnToXml(): string | null;
  /** Removes a value in it by its index. */
  DeleteSubItem(index: number): boolean;
  /** All of it as bytes (DER). */
  GetBinaryDer(): Bytes;
  /** The content as encoded text. */
  GetEncodedContent(encoding: string): string | null;
  /** All of it as DER in encoded text. */
  GetEncodedDer(encoding: string): string | null;
  /** The last value in it. */
  GetLastSubItem(): Asn | null;
  /** A value in it by its index. */
  GetSubItem(index: number): Asn | null;
  /** Reads the XML of `AsnToXml`. */
  LoadAsnXml(text: string): boolean;
  /** Reads DER from a `BinData`. */
  LoadBd(der: BinData): boolean;
  /** Reads DER from bytes. */
  LoadBinary(der: Buffer | ArrayBufferView): boolean;
  /** Reads DER from a file. */
  LoadBinaryFile(path: string): boolean;
  /** Reads DER from encoded text. */
  LoadEncoded(encoded: string, encoding: string): boolean;
  /** Replaces the content, from encoded text. */
  SetEncodedContent(encoded: string, encoding: string): boolean;
  /** Appends all of it to a `BinData`, as DER. */
  WriteBd(out: BinData): boolean;
  /** Writes all of it to a file, as DER. */
  WriteBinaryDer(path: string): boolean;
}

/**
 * Reads and writes news feeds in the form Atom. An object stands for a feed or an entry.
 * - XHTML with text beside its elements, such as `<p>a <b>b</b> c</p>`, is added as HTML. In a feed that is read,
 *   such texts change their places.
 */
export class Atom extends ReportingObject {
  /** Whether the call that runs now was asked to end. */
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
  /** `DownloadAtom` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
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

/** How `Rest` signs requests for Amazon's services: see `Rest.SetAuthAws`. */
export class AuthAws extends LoggingObject {
  /** The access key. */
  AccessKey: string;
  /** The resource in signatures of version 2, if it must not be found out. */
  CanonicalizedResourceV2: string;
  /** The MD5 of the body, if it must not be computed. */
  PrecomputedMd5: string;
  /** The SHA-256 of the body, if it must not be computed. */
  PrecomputedSha256: string;
  /** The region of the service, `us-east-1` at first. */
  Region: string;
  /** The secret key. */
  SecretKey: string;
  /** The service, such as `s3`. */
  ServiceName: string;
  /** 4, as at first, or 2. */
  SignatureVersion: number;
}

/**
 * Access tokens for a program that signs in to a directory with a secret of its own.
 * - Set `RequireSslCertVerify` on the `Socket`: else nobody checks who gets the secret.
 */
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
  /** Whether the service has given a token. It stays until there is a new one. */
  readonly Valid: boolean;
  /** Asks for a token over a socket that is connected to the token service. */
  ObtainAccessToken(connection: Socket): boolean;
  /** `ObtainAccessToken` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ObtainAccessTokenAsync(connection: Socket): Task;
}

/** Makes shared access signatures for Azure: see also `Rest.SetAuthAzureSas`. */
export class AuthAzureSAS extends LoggingObject {
  /** The key that signs. */
  AccessKey: string;
  /** The names of the parameters that are signed, in their order, with commas between. */
  StringToSign: string;
  /** Forgets the parameters. */
  Clear(): void;
  /** The signature with its parameters, as the query of a URL. */
  GenerateToken(): string | null;
  /** A value that is signed, but does not stand in the token. */
  SetNonTokenParam(name: string, value: string): boolean;
  /** A value that is signed, and stands in the token under the name `tokenField`. */
  SetTokenParam(name: string, tokenField: string, value: string): boolean;
}

/** How `Rest` signs requests for Azure Storage: see `Rest.SetAuthAzureStorage`. */
export class AuthAzureStorage extends LoggingObject {
  /** The key of the account. */
  AccessKey: string;
  /** The name of the account. */
  Account: string;
  /** `SharedKey` or `SharedKeyLite`. */
  Scheme: string;
  /** `Blob`, `Queue`, `File` or `Table`. */
  Service: string;
  /** The version of the service, such as `2014-02-14`. */
  XMsVersion: string;
}

/**
 * Access tokens for a service account of Google's cloud.
 * - Set `RequireSslCertVerify` on the `Socket`: else nobody checks who gets the request.
 */
export class AuthGoogle extends ReportingObject {
  /** The token to send to services. */
  AccessToken: string;
  /** The address of the service account, if the JSON key doesn't tell it. */
  EmailAddress: string;
  /** How long the token shall live, up to 3600 seconds. */
  ExpireNumSeconds: number;
  /** When the token begins, in seconds since 1970; 0: now. */
  Iat: number;
  /** The text of the account's JSON key file. Of this and `SetP12`, the one that is set last counts. */
  JsonKey: string;
  /** Seconds until the token ends; 0 without one. */
  readonly NumSecondsRemaining: number;
  /** What the token shall allow. */
  Scope: string;
  /** The user to act for; empty: none. */
  SubEmailAddress: string;
  /** Whether the service has given a token. It stays until there is a new one. */
  readonly Valid: boolean;
  /** The key that `SetP12` got. */
  GetP12(): Pfx | null;
  /** Asks for a token over a socket that is connected to the token service. */
  ObtainAccessToken(connection: Socket): boolean;
  /** `ObtainAccessToken` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ObtainAccessTokenAsync(connection: Socket): Task;
  /** The account's key as a `Pfx`. It needs the `EmailAddress`, too. */
  SetP12(key: Pfx): boolean;
}

/** Signatures for single services. */
export class AuthUtil extends LoggingObject {
  /** The signature for a request to Walmart, with its time and id, as JSON. */
  WalmartSignature(requestUrl: string, consumerId: string, privateKeyPem: string, requestMethod: string): string | null;
}

/** Bytes that grow and change in place. Many classes take and fill such objects. */
export class BinData extends TolvaneObject {
  /** The number of bytes. */
  readonly NumBytes: number;
  /** Appends the bytes of another one. */
  AppendBd(other: BinData): boolean;
  /** Appends bytes. */
  AppendBinary(bytes: Buffer | ArrayBufferView): boolean;
  /** Appends the byte-order mark of a charset. */
  AppendBom(charset: string): boolean;
  /** Appends one byte, 0 to 255. */
  AppendByte(value: number): boolean;
  /** Decodes a text, such as `base64`, and appends the bytes. */
  AppendEncoded(encoded: string, encoding: string): boolean;
  /** Decodes the text of a `StringBuilder` and appends the bytes. */
  AppendEncodedSb(encoded: StringBuilder, encoding: string): boolean;
  /** Appends a number in 2 bytes. */
  AppendInt2(value: number, littleEndian: boolean): boolean;
  /** Appends a number in 4 bytes. */
  AppendInt4(value: number, littleEndian: boolean): boolean;
  /** Appends the text of a `StringBuilder` in the given charset. */
  AppendSb(text: StringBuilder, charset: string): boolean;
  /** Appends a text in the given charset. */
  AppendString(text: string, charset: string): boolean;
  /** Removes all bytes. */
  Clear(): boolean;
  /** Whether another one has the same bytes. */
  ContentsEqual(other: BinData): boolean;
  /** A copy of the bytes. */
  GetBinary(): Bytes;
  /** At most so many bytes from an offset on. */
  GetBinaryChunk(offset: number, numBytes: number): Bytes;
  /** The bytes as encoded text, such as `base64` or `hex`. */
  GetEncoded(encoding: string): string | null;
  /** Some of the bytes as encoded text. */
  GetEncodedChunk(offset: number, numBytes: number, encoding: string): string | null;
  /** Appends the bytes to a `StringBuilder`, as encoded text. */
  GetEncodedSb(encoding: string, out: StringBuilder): boolean;
  /** The text that the bytes mean in the given charset. */
  GetString(charset: string): string | null;
  /** Replaces the bytes. */
  LoadBinary(bytes: Buffer | ArrayBufferView): boolean;
  /** Decodes a text, such as `base64`, and replaces the bytes. After a failure there are none. */
  LoadEncoded(encoded: string, encoding: string): boolean;
  /** Reads a file in place of the bytes. After a failure there are none. */
  LoadFile(path: string): boolean;
  /** Removes bytes from an offset on. */
  RemoveChunk(offset: number, numBytes: number): boolean;
  /** Wipes and removes all bytes. */
  SecureClear(): boolean;
  /** Writes the bytes to a file, in place of what it holds. */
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
   * automatic answer, 7 on its way or delivered, 8 subscribes, 9 unsubscribes, 10 virus, 11 suspected, 12
   * challenge, 13 new address, 14 was read, 15 complaint.
   */
  readonly BounceType: number;
  /** Examines an e-mail. */
  ExamineEmail(email: Email): boolean;
  /** Examines an e-mail in a file. */
  ExamineEml(path: string): boolean;
  /** Examines an e-mail given as MIME text. */
  ExamineMime(mime: string): boolean;
}

/** Files and data of bzip2. */
export class Bz2 extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** Compresses a file. */
  CompressFile(inPath: string, outPath: string): boolean;
  /** `CompressFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CompressFileAsync(inPath: string, outPath: string): Task;
  /** Compresses a file into memory. */
  CompressFileToMem(inPath: string): Bytes;
  /** `CompressFileToMem` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  CompressFileToMemAsync(inPath: string): Task;
  /** Compresses bytes. */
  CompressMemory(input: Buffer | ArrayBufferView): Bytes;
  /** `CompressMemory` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  CompressMemoryAsync(input: Buffer | ArrayBufferView): Task;
  /** Compresses bytes into a file. */
  CompressMemToFile(input: Buffer | ArrayBufferView, outPath: string): boolean;
  /** `CompressMemToFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CompressMemToFileAsync(input: Buffer | ArrayBufferView, outPath: string): Task;
  /** Decompresses a file. */
  UncompressFile(inPath: string, outPath: string): boolean;
  /** `UncompressFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  UncompressFileAsync(inPath: string, outPath: string): Task;
  /** Decompresses a file into memory. */
  UncompressFileToMem(inPath: string): Bytes;
  /** `UncompressFileToMem` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  UncompressFileToMemAsync(inPath: string): Task;
  /** Decompresses bytes. */
  UncompressMemory(input: Buffer | ArrayBufferView): Bytes;
  /** `UncompressMemory` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  UncompressMemoryAsync(input: Buffer | ArrayBufferView): Task;
  /** Decompresses bytes into a file. */
  UncompressMemToFile(input: Buffer | ArrayBufferView, outPath: string): boolean;
  /** `UncompressMemToFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  UncompressMemToFileAsync(input: Buffer | ArrayBufferView, outPath: string): Task;
}

/** Files with expiry dates, under keys such as URLs, in one or more folders. */
export class Cache extends LoggingObject {
  /** The ETag of the item that was fetched last. */
  readonly LastEtagFetched: string;
  /** When the item that was fetched last expires. The year 0 stands for never. */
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
  FetchFromCache(key: string): Bytes;
  /** The text of an item, also when it is out of date: `LastHitExpired` tells. */
  FetchText(key: string): string | null;
  /** The ETag of an item. */
  GetEtag(key: string): string | null;
  /** When an item expires. */
  GetExpirationDt(key: string): QxDateTime | null;
  /** When an item expires, as text. The year 1899 stands for never. */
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
  SaveToCacheDt(key: string, expires: QxDateTime, etag: string, bytes: Buffer | ArrayBufferView): boolean;
  /** Stores bytes that never expire. */
  SaveToCacheNoExpire(key: string, etag: string, bytes: Buffer | ArrayBufferView): boolean;
  /** Stores bytes that expire at a time such as `Tue, 20 Jan 2026 10:00:00 GMT`. */
  SaveToCacheStr(key: string, expires: string, etag: string, bytes: Buffer | ArrayBufferView): boolean;
  /** Changes when an item expires. */
  UpdateExpirationDt(key: string, expires: QxDateTime): boolean;
  /** Changes when an item expires, with a time as text. */
  UpdateExpirationStr(key: string, expires: string): boolean;
}

/** A certificate, with its private key if it has one. */
export class Cert extends LoggingObject {
  /** The id of the issuer's key, in base64. */
  readonly AuthorityKeyId: string;
  /** The version of its form, mostly 3. */
  readonly CertVersion: number;
  /** Whether it is valid no more, or not yet. */
  readonly Expired: boolean;
  /** Whether it is made for clients. */
  readonly ForClientAuthentication: boolean;
  /** Whether it is made for signing programs. */
  readonly ForCodeSigning: boolean;
  /** Whether it is made for e-mails. */
  readonly ForSecureEmail: boolean;
  /** Whether it is made for servers. */
  readonly ForServerAuthentication: boolean;
  /** Whether it is made for time stamps. */
  readonly ForTimeStamping: boolean;
  /**
   * What the key is for, as bits: 0x80 signatures, 0x40 non-repudiation, 0x20 encrypting keys, 0x10 encrypting
   * data, 0x08 key agreement, 0x04 signing certificates, 0x02 signing revocation lists.
   */
  readonly IntendedKeyUsage: number;
  /** Whether it has issued itself. */
  readonly IsRoot: boolean;
  /** The issuer's country. */
  readonly IssuerC: string;
  /** The issuer's name. */
  readonly IssuerCN: string;
  /** The issuer's full name, with all parts. */
  readonly IssuerDN: string;
  /** The issuer's e-mail address. */
  readonly IssuerE: string;
  /** The issuer's city. */
  readonly IssuerL: string;
  /** The issuer's organization. */
  readonly IssuerO: string;
  /** The issuer's department. */
  readonly IssuerOU: string;
  /** The issuer's state. */
  readonly IssuerS: string;
  /** Where one can ask whether it was revoked. */
  readonly OcspUrl: string;
  /** Always false: nobody is asked. See `Http.CreateOcspRequest`. */
  readonly Revoked: boolean;
  /** The e-mail address that it is for, or else the hosts. */
  readonly Rfc822Name: string;
  /** Whether it has issued itself. */
  readonly SelfSigned: boolean;
  /** The serial number as a decimal number. */
  readonly SerialDecimal: string;
  /** The serial number in hex. */
  readonly SerialNumber: string;
  /** Its SHA-1 fingerprint in hex. */
  readonly Sha1Thumbprint: string;
  /** Whether the signatures of it and its issuers are valid, up to a root. Ask `CertChain.IsRootTrusted`, too. */
  readonly SignatureVerified: boolean;
  /** The owner's country. */
  readonly SubjectC: string;
  /** The owner's name, such as a host or a person. */
  readonly SubjectCN: string;
  /** The owner's full name, with all parts. */
  readonly SubjectDN: string;
  /** The owner's e-mail address. */
  readonly SubjectE: string;
  /** The id of its key, in base64. */
  readonly SubjectKeyId: string;
  /** The owner's city. */
  readonly SubjectL: string;
  /** The owner's organization. */
  readonly SubjectO: string;
  /** The owner's department. */
  readonly SubjectOU: string;
  /** The owner's state. */
  readonly SubjectS: string;
  /** Whether its issuers lead to a trusted root. */
  readonly TrustedRoot: boolean;
  /** The first day on which it is valid, as text. */
  readonly ValidFromStr: string;
  /** The last day on which it is valid, as text. */
  readonly ValidToStr: string;
  /** The certificate as bytes (DER). */
  ExportCertDer(): Bytes;
  /** Appends the certificate to a `BinData`, as DER. */
  ExportCertDerBd(out: BinData): boolean;
  /** Writes the certificate to a file, as DER. */
  ExportCertDerFile(path: string): boolean;
  /** The certificate as PEM. */
  ExportCertPem(): string | null;
  /** Writes the certificate to a file, as PEM. */
  ExportCertPemFile(path: string): boolean;
  /** The certificate as XML. */
  ExportCertXml(): string | null;
  /** The private key. */
  ExportPrivateKey(): PrivateKey | null;
  /** The public key. */
  ExportPublicKey(): PublicKey | null;
  /** Puts the certificate with its key into a `BinData`, as a PFX file. */
  ExportToPfxBd(password: string, includeCertChain: boolean, out: BinData): boolean;
  /** The certificate with its key as the bytes of a PFX file. */
  ExportToPfxData(password: string, includeCertChain: boolean): Bytes;
  /** Writes the certificate with its key to a PFX file. */
  ExportToPfxFile(path: string, password: string, includeCertChain: boolean): boolean;
  /** The certificate of the issuer. */
  FindIssuer(): Cert | null;
  /** The certificate with its issuers. */
  GetCertChain(): CertChain | null;
  /** The certificate in base64. */
  GetEncoded(): string | null;
  /** An extension by its id, as XML. */
  GetExtensionAsXml(oid: string): string | null;
  /** The private key as PEM. */
  GetPrivateKeyPem(): string | null;
  /** A fingerprint of the public key, such as for `TlsPinSet`. */
  GetSpkiFingerprint(hashAlg: string, encoding: string): string | null;
  /** The first time at which it is valid. */
  GetValidFromDt(): QxDateTime | null;
  /** The last time at which it is valid. */
  GetValidToDt(): QxDateTime | null;
  /** The hash of a part: `SubjectDN`, `IssuerDN`, `SubjectPublicKey` or `IssuerPublicKey`. */
  HashOf(part: string, hashAlg: string, encoding: string): string | null;
  /** Whether the private key is there. */
  HasPrivateKey(): boolean;
  /** Loads the certificate of the system's store with this name. */
  LoadByCommonName(commonName: string): boolean;
  /** Loads the certificate of the system's store with this address. */
  LoadByEmailAddress(emailAddress: string): boolean;
  /** Loads the certificate of the system's store with this issuer and number. */
  LoadByIssuerAndSerialNumber(issuerCN: string, serialNumber: string): boolean;
  /** Loads a certificate from base64 or PEM. */
  LoadFromBase64(text: string): boolean;
  /** Loads a certificate from a `BinData`. */
  LoadFromBd(bytes: BinData): boolean;
  /** Loads a certificate from bytes, DER or PEM. */
  LoadFromBinary(bytes: Buffer | ArrayBufferView): boolean;
  /** Loads a certificate from a file, DER or PEM, with the issuers behind it, but no key: see `SetPrivateKeyPem`. */
  LoadFromFile(path: string): boolean;
  /** Loads a certificate from a smart card, which are not supported here. */
  LoadFromSmartcard(preferredCsp: string): boolean;
  /** Loads the first certificate of a PEM text, with the issuers behind it. */
  LoadPem(text: string): boolean;
  /** Loads a certificate with its key from a PFX file in a `BinData`. */
  LoadPfxBd(bytes: BinData, password: string): boolean;
  /** Loads a certificate with its key from the bytes of a PFX file. */
  LoadPfxData(bytes: Buffer | ArrayBufferView, password: string): boolean;
  /** Loads a certificate with its key from a PFX file. */
  LoadPfxFile(path: string, password: string): boolean;
  /** Takes over the object that a finished task has made. Whether there is one, `TaskSuccess` of the task tells. */
  LoadTaskResult(task: Task): void;
  /** Converts a PEM file. */
  PemFileToDerFile(pemPath: string, derPath: string): boolean;
  /** Writes the certificate to a file, as DER. */
  SaveToFile(path: string): boolean;
  /** Loads a certificate from base64, and keeps the issuers known so far. */
  SetFromEncoded(text: string): boolean;
  /** Adds the private key. It must fit the certificate. */
  SetPrivateKey(key: PrivateKey): boolean;
  /** Adds the private key from PEM. It must fit the certificate. */
  SetPrivateKeyPem(pem: string): boolean;
  /** Looks for issuers and keys in a vault. Load the certificate first. */
  UseCertVault(vault: XmlCertVault): boolean;
  /** Whether the signatures of it and its issuers are valid, up to a root. Ask `CertChain.IsRootTrusted`, too. */
  VerifySignature(): boolean;
  /** The certificate in the form PkiPath, in base64. */
  X509PKIPathv1(): string | null;
}

/** A certificate with its issuers, the root last. */
export class CertChain extends LoggingObject {
  /** The number of certificates. */
  readonly NumCerts: number;
  /** How many of them are expired. */
  readonly NumExpiredCerts: number;
  /** Whether the last one is a root. */
  readonly ReachesRoot: boolean;
  /** A certificate by its index, 0 for the first. */
  GetCert(index: number): Cert | null;
  /** Whether the root is in the list and has signed what leads to the first one. */
  IsRootTrusted(roots: TrustedRoots): boolean;
  /** Appends the certificates in the member `x5c` of a JSON key. */
  LoadX5C(json: JsonObject): boolean;
  /** Whether all signatures are valid. Dates are not looked at: ask `NumExpiredCerts`. */
  VerifyCertSignatures(): boolean;
}

/** The certificates of a PFX or PEM file. */
export class CertStore extends LoggingObject {
  /** The number of certificates. */
  readonly NumCertificates: number;
  /** The certificate for an e-mail address. */
  FindCertByRfc822Name(address: string): Cert | null;
  /** The certificate with a serial number, in hex. */
  FindCertBySerial(serialNumber: string): Cert | null;
  /** The certificate with a SHA-1 fingerprint, in hex. */
  FindCertBySha1Thumbprint(thumbprint: string): Cert | null;
  /** The certificate that has this text as a part of its owner's name. Of several, the one that is valid longest. */
  FindCertBySubject(anyPart: string): Cert | null;
  /** The certificate with this owner's name. */
  FindCertBySubjectCN(commonName: string): Cert | null;
  /** The certificate with this e-mail address in its owner's name. */
  FindCertBySubjectE(address: string): Cert | null;
  /** The certificate with this organization. */
  FindCertBySubjectO(organization: string): Cert | null;
  /** A certificate by its index. */
  GetCertificate(index: number): Cert | null;
  /** Loads the certificates of a PEM file. */
  LoadPemFile(path: string): boolean;
  /** Loads the certificates of a PEM text. */
  LoadPemStr(text: string): boolean;
  /** Loads the certificates in the bytes of a PFX file. */
  LoadPfxData(bytes: Buffer | ArrayBufferView, password: string): boolean;
  /** Loads the certificates of a PFX file. */
  LoadPfxFile(path: string, password: string): boolean;
}

/** Converts bytes, texts, files and pages from `FromCharset` to `ToCharset`. */
export class Charset extends LoggingObject {
  /** The charset for characters that `ToCharset` lacks, with `ErrorAction` 6. */
  AltToCharset: string;
  /**
   * What becomes of a character that the target lacks: 0 dropped, 1 replaced by the error bytes, 2 written as a
   * reference, 6 written in `AltToCharset`, 7 its source bytes stay. 8: a byte that means nothing in the source is
   * read as `iso-8859-1`.
   */
  ErrorAction: number;
  /** The charset of what is converted, `utf-8` at first. An unknown name changes nothing. */
  FromCharset: string;
  /** What was converted last, in hex: see `SaveLast`. */
  readonly LastInputAsHex: string;
  /** What was converted last, in quoted-printable: see `SaveLast`. */
  readonly LastInputAsQP: string;
  /** What came of it, in hex: see `SaveLast`. */
  readonly LastOutputAsHex: string;
  /** What came of it, in quoted-printable: see `SaveLast`. */
  readonly LastOutputAsQP: string;
  /** Keeps a copy of what is converted, to look for faults. */
  SaveLast: boolean;
  /** The charset to convert to, `utf-8` at first. An unknown name changes nothing. */
  ToCharset: string;
  /** The number of a charset; 0: it is unknown. */
  CharsetToCodePage(name: string): number;
  /** The name of a charset by its number. */
  CodePageToCharset(codePage: number): string | null;
  /**
   * Converts bytes. A character that the target lacks is a failure; the result has the rest. Bytes that mean
   * nothing in `FromCharset` fail nothing, and become U+FFFD if the target has it: `VerifyData` finds them.
   */
  ConvertData(bytes: Buffer | ArrayBufferView): Bytes;
  /**
   * Converts a file, with a byte-order mark where the target has one. A character that the target lacks is a
   * failure, unless `ErrorAction` says what becomes of it; the rest is written.
   */
  ConvertFile(inPath: string, outPath: string): boolean;
  /** The same as `ConvertFile`, without a byte-order mark. */
  ConvertFileNoPreamble(inPath: string, outPath: string): boolean;
  /** The bytes of a text in `ToCharset`. */
  ConvertFromUnicode(text: string): Bytes;
  /** Converts bytes in UTF-16 to `ToCharset`. */
  ConvertFromUtf16(bytes: Buffer | ArrayBufferView): Bytes;
  /** Converts an HTML page, which says itself what charset it has. */
  ConvertHtml(html: Buffer | ArrayBufferView): Bytes;
  /** Converts an HTML file, which says itself what charset it has. */
  ConvertHtmlFile(inPath: string, outPath: string): boolean;
  /** The text that bytes in `FromCharset` mean. */
  ConvertToUnicode(bytes: Buffer | ArrayBufferView): string | null;
  /** Converts bytes in `FromCharset` to UTF-16. */
  ConvertToUtf16(bytes: Buffer | ArrayBufferView): Bytes;
  /** A text with references such as `&#233;` for all characters that are not ASCII. */
  EntityEncodeDec(text: string): string | null;
  /** A text with references such as `&#xe9;` for all characters that are not ASCII. */
  EntityEncodeHex(text: string): string | null;
  /** The charset that an HTML page names. */
  GetHtmlCharset(html: Buffer | ArrayBufferView): string | null;
  /** The charset that an HTML file names. */
  GetHtmlFileCharset(path: string): string | null;
  /** A text with its HTML entities decoded. */
  HtmlDecodeToStr(text: string): string | null;
  /** Decodes the HTML entities in bytes. */
  HtmlEntityDecode(html: Buffer | ArrayBufferView): Bytes;
  /** Decodes the HTML entities in a file. */
  HtmlEntityDecodeFile(inPath: string, outPath: string): boolean;
  /** A text in small letters. */
  LowerCase(text: string): string | null;
  /** The bytes of any file. */
  ReadFile(path: string): Bytes;
  /** The text of any file in the given charset. */
  ReadFileToString(path: string, charset: string): string | null;
  /** What stands for characters that the target lacks, with `ErrorAction` 1. */
  SetErrorBytes(bytes: Buffer | ArrayBufferView): void;
  /** What stands for characters that the target lacks, from a text. */
  SetErrorString(text: string, charset: string): void;
  /** A text in capitals. */
  UpperCase(text: string): string | null;
  /** Decodes a percent-encoded text. */
  UrlDecodeStr(text: string): string | null;
  /** Whether bytes are what a charset allows. */
  VerifyData(charset: string, bytes: Buffer | ArrayBufferView): boolean;
  /** Whether a file has only what a charset allows. */
  VerifyFile(charset: string, path: string): boolean;
  /** Writes bytes to any file. */
  WriteFile(path: string, bytes: Buffer | ArrayBufferView): boolean;
  /** Writes a text to any file, in the given charset. */
  WriteStringToFile(text: string, path: string, charset: string): boolean;
}

/**
 * Compresses and decompresses bytes, texts, files and streams, in one call or in pieces. Set `Algorithm` first. In
 * names, `String` means text in `Charset`, and `ENC` that the compressed side is encoded text.
 */
export class Compression extends ReportingObject {
  /**
   * `deflate`, as at first, `zlib`, `bz2`, `none` or, but not for streams and pieces, `lzw`. For gzip take the
   * class `Gzip`.
   */
  Algorithm: string;
  /** The charset of texts. */
  Charset: string;
  /** From 0, no compression, to 9, the smallest; 6 at first. Calls in pieces and streams do not heed it. */
  DeflateLevel: number;
  /** How compressed data looks as text: `base64`, as at first, `hex` and others. */
  EncodingMode: string;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** Compresses the first piece. Join all that this and the next calls give. */
  BeginCompressBytes(input: Buffer | ArrayBufferView): Bytes;
  /** `BeginCompressBytes` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  BeginCompressBytesAsync(input: Buffer | ArrayBufferView): Task;
  /** Compresses the first piece and gives encoded text. */
  BeginCompressBytesENC(input: Buffer | ArrayBufferView): string | null;
  /** `BeginCompressBytesENC` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  BeginCompressBytesENCAsync(input: Buffer | ArrayBufferView): Task;
  /** Compresses the first piece of a text and gives bytes. */
  BeginCompressString(input: string): Bytes;
  /** `BeginCompressString` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  BeginCompressStringAsync(input: string): Task;
  /** Compresses the first piece of a text and gives encoded text. */
  BeginCompressStringENC(input: string): string | null;
  /** `BeginCompressStringENC` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  BeginCompressStringENCAsync(input: string): Task;
  /** Decompresses the first piece. Join all that this and the next calls give. */
  BeginDecompressBytes(input: Buffer | ArrayBufferView): Bytes;
  /** `BeginDecompressBytes` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  BeginDecompressBytesAsync(input: Buffer | ArrayBufferView): Task;
  /** Decompresses the first piece of encoded text and gives bytes. */
  BeginDecompressBytesENC(input: string): Bytes;
  /** `BeginDecompressBytesENC` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  BeginDecompressBytesENCAsync(input: string): Task;
  /** Decompresses the first piece of bytes that hold a text. */
  BeginDecompressString(input: Buffer | ArrayBufferView): string | null;
  /** `BeginDecompressString` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  BeginDecompressStringAsync(input: Buffer | ArrayBufferView): Task;
  /** Decompresses the first piece of encoded text that holds a text. */
  BeginDecompressStringENC(input: string): string | null;
  /**
   * `BeginDecompressStringENC` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the
   * result.
   */
  BeginDecompressStringENCAsync(input: string): Task;
  /** Compresses the bytes of a `BinData`. */
  CompressBd(data: BinData): boolean;
  /** `CompressBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CompressBdAsync(data: BinData): Task;
  /** Compresses bytes. */
  CompressBytes(input: Buffer | ArrayBufferView): Bytes;
  /** `CompressBytes` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  CompressBytesAsync(input: Buffer | ArrayBufferView): Task;
  /** Compresses bytes and gives encoded text. */
  CompressBytesENC(input: Buffer | ArrayBufferView): string | null;
  /** `CompressBytesENC` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  CompressBytesENCAsync(input: Buffer | ArrayBufferView): Task;
  /** Compresses a file. */
  CompressFile(inPath: string, outPath: string): boolean;
  /** `CompressFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CompressFileAsync(inPath: string, outPath: string): Task;
  /** Compresses the text of a `StringBuilder` and appends it to a `BinData`. */
  CompressSb(input: StringBuilder, out: BinData): boolean;
  /** `CompressSb` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CompressSbAsync(input: StringBuilder, out: BinData): Task;
  /** Compresses what a stream brings, into its sink. */
  CompressStream(stream: Stream): boolean;
  /** `CompressStream` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CompressStreamAsync(stream: Stream): Task;
  /** Compresses a text and gives bytes. */
  CompressString(input: string): Bytes;
  /** `CompressString` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  CompressStringAsync(input: string): Task;
  /** Compresses a text and gives encoded text. */
  CompressStringENC(input: string): string | null;
  /** `CompressStringENC` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  CompressStringENCAsync(input: string): Task;
  /** Decompresses the bytes of a `BinData`. */
  DecompressBd(data: BinData): boolean;
  /** `DecompressBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DecompressBdAsync(data: BinData): Task;
  /** Decompresses bytes. */
  DecompressBytes(input: Buffer | ArrayBufferView): Bytes;
  /** `DecompressBytes` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  DecompressBytesAsync(input: Buffer | ArrayBufferView): Task;
  /** Decompresses encoded text and gives bytes. */
  DecompressBytesENC(input: string): Bytes;
  /** `DecompressBytesENC` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  DecompressBytesENCAsync(input: string): Task;
  /** Decompresses a file. */
  DecompressFile(inPath: string, outPath: string): boolean;
  /** `DecompressFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DecompressFileAsync(inPath: string, outPath: string): Task;
  /** Decompresses a `BinData` and appends the text to a `StringBuilder`. */
  DecompressSb(input: BinData, out: StringBuilder): boolean;
  /** `DecompressSb` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DecompressSbAsync(input: BinData, out: StringBuilder): Task;
  /** Decompresses what a stream brings, into its sink. */
  DecompressStream(stream: Stream): boolean;
  /** `DecompressStream` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DecompressStreamAsync(stream: Stream): Task;
  /** Decompresses bytes that hold a text. */
  DecompressString(input: Buffer | ArrayBufferView): string | null;
  /** `DecompressString` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  DecompressStringAsync(input: Buffer | ArrayBufferView): Task;
  /** Decompresses encoded text that holds a text. */
  DecompressStringENC(input: string): string | null;
  /** `DecompressStringENC` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  DecompressStringENCAsync(input: string): Task;
  /** The rest of what was compressed. */
  EndCompressBytes(): Bytes;
  /** `EndCompressBytes` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  EndCompressBytesAsync(): Task;
  /** The rest of what was compressed, as encoded text. */
  EndCompressBytesENC(): string | null;
  /** `EndCompressBytesENC` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  EndCompressBytesENCAsync(): Task;
  /** The rest of what was compressed, as bytes. */
  EndCompressString(): Bytes;
  /** `EndCompressString` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  EndCompressStringAsync(): Task;
  /** The rest of what was compressed, as encoded text. */
  EndCompressStringENC(): string | null;
  /** `EndCompressStringENC` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  EndCompressStringENCAsync(): Task;
  /** The rest of what was decompressed. */
  EndDecompressBytes(): Bytes;
  /** `EndDecompressBytes` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  EndDecompressBytesAsync(): Task;
  /** The rest of what was decompressed, as bytes. */
  EndDecompressBytesENC(): Bytes;
  /** `EndDecompressBytesENC` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  EndDecompressBytesENCAsync(): Task;
  /** The rest of what was decompressed, as text. */
  EndDecompressString(): string | null;
  /** `EndDecompressString` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  EndDecompressStringAsync(): Task;
  /** The rest of what was decompressed, as text. */
  EndDecompressStringENC(): string | null;
  /** `EndDecompressStringENC` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  EndDecompressStringENCAsync(): Task;
  /** Compresses another piece. */
  MoreCompressBytes(input: Buffer | ArrayBufferView): Bytes;
  /** `MoreCompressBytes` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  MoreCompressBytesAsync(input: Buffer | ArrayBufferView): Task;
  /** Compresses another piece and gives encoded text. */
  MoreCompressBytesENC(input: Buffer | ArrayBufferView): string | null;
  /** `MoreCompressBytesENC` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  MoreCompressBytesENCAsync(input: Buffer | ArrayBufferView): Task;
  /** Compresses another piece of a text and gives bytes. */
  MoreCompressString(input: string): Bytes;
  /** `MoreCompressString` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  MoreCompressStringAsync(input: string): Task;
  /** Compresses another piece of a text and gives encoded text. */
  MoreCompressStringENC(input: string): string | null;
  /** `MoreCompressStringENC` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  MoreCompressStringENCAsync(input: string): Task;
  /** Decompresses another piece. */
  MoreDecompressBytes(input: Buffer | ArrayBufferView): Bytes;
  /** `MoreDecompressBytes` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  MoreDecompressBytesAsync(input: Buffer | ArrayBufferView): Task;
  /** Decompresses another piece of encoded text and gives bytes. */
  MoreDecompressBytesENC(input: string): Bytes;
  /** `MoreDecompressBytesENC` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  MoreDecompressBytesENCAsync(input: string): Task;
  /** Decompresses another piece of bytes that hold a text. */
  MoreDecompressString(input: Buffer | ArrayBufferView): string | null;
  /** `MoreDecompressString` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  MoreDecompressStringAsync(input: Buffer | ArrayBufferView): Task;
  /** Decompresses another piece of encoded text that holds a text. */
  MoreDecompressStringENC(input: string): string | null;
  /**
   * `MoreDecompressStringENC` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the
   * result.
   */
  MoreDecompressStringENCAsync(input: string): Task;
}

/**
 * Encrypts, hashes, signs and encodes. Set the algorithm first: under a name that is not known nothing is
 * encrypted, hashed or signed. Names ending in `ENC` take or give encoded text: see `EncodingMode`.
 * - Give every message an `IV` of its own (`RandomizeIV`). One that was never set is all zeros, in GCM too, and a
 *   `SecretKey` that is too short is filled with zeros.
 * - CBC and ECB data that is decrypted with a wrong key gives garbage, not a failure: use GCM where that matters.
 *   PBES, MySQL and `openssl enc` data fail under a wrong password, but for once in 256 times and with stream
 *   ciphers.
 * - `DecryptBytes` and its like also read what `openssl enc` has made of a password, without `-pbkdf2`: call
 *   `SetSecretKeyViaPassword`, and set `HashAlgorithm` to the hash that it took, mostly `sha256`.
 * - With `FirstChunk` and `LastChunk` the last piece may be empty. In the mode `aead` the tag then follows the last
 *   piece, also when there is only one.
 * - An envelope does not prove that its content is unaltered: sign it as well, and don't tell a sender whether his
 *   message could be opened.
 */
export class Crypt2 extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /** How much work `BCryptHash` makes, 10 at first. One more doubles it. */
  BCryptWorkFactor: number;
  /** The bytes of a block of the cipher. */
  readonly BlockSize: number;
  /** Signs in the form CAdES, with the policy below. */
  CadesEnabled: boolean;
  /** The hash of the signature policy. */
  CadesSigPolicyHash: string;
  /** The id of the signature policy. */
  CadesSigPolicyId: string;
  /** Where the signature policy can be read. */
  CadesSigPolicyUri: string;
  /** The charset of texts that are encrypted, hashed or signed: `ansi`, which is UTF-8, at first. */
  Charset: string;
  /**
   * `cbc`, as at first, `gcm`, `ctr`, `cfb`, `ofb`, `ecb`, and `aead` for ChaCha20. Under any other name data is
   * only decrypted, as `ecb`.
   */
  CipherMode: string;
  /**
   * `aes`, as at first, `chacha20`, `twofish`, `blowfish2`, `3des`, `des`, `rc2`, `arc4`; `pbes1` and `pbes2` take
   * a password, `pki` certificates. Under an unknown name data is only decrypted, as `aes`.
   */
  CryptAlgorithm: string;
  /** How bytes look as text in methods ending in `ENC`: `base64`, as at first, `hex`, `base64url` and others. */
  EncodingMode: string;
  /** The next call begins new data. For data in pieces, set it to false after the first one. */
  FirstChunk: boolean;
  /** `sha256`, `sha384`, `sha512`, `md5` and others; `sha1` at first. */
  HashAlgorithm: string;
  /** The rounds of the hash HAVAL, 3 to 5. */
  HavalRounds: number;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** Signatures contain the issuers of the certificate, too, as at first. */
  IncludeCertChain: boolean;
  /** The first block number of ChaCha20. */
  InitialCount: number;
  /** How much work `pbes1` and `pbes2` make of the password, 1024 at first. */
  IterationCount: number;
  /** The initialization vector, zeros at first. Give every message one of its own: see `RandomizeIV`. */
  IV: Buffer;
  /** The bits of the key, 256 at first. It must fit the `SecretKey`. */
  KeyLength: number;
  /** The next call ends the data. For data in pieces, set it to true for the last one. */
  LastChunk: boolean;
  /** `hmac`, with `HashAlgorithm`, or `poly1305`. */
  MacAlgorithm: string;
  /** How many certificates have signed. */
  readonly NumSignerCerts: number;
  /** The hash of OAEP padding, `sha256` at first. */
  OaepHash: string;
  /** The mask hash of OAEP padding, `sha1` at first. */
  OaepMgfHash: string;
  /** Encrypts for RSA keys with OAEP padding in place of the older one. */
  OaepPadding: boolean;
  /**
   * How the last block is filled: 0 as usual (PKCS#7), 1 ISO 10126, 2 random, 3 zeros, 4 spaces. Only 0 and 1 come
   * off again.
   */
  PaddingScheme: number;
  /** The cipher behind `pbes1` and `pbes2`. */
  PbesAlgorithm: string;
  /** The password for `pbes1` and `pbes2`. */
  PbesPassword: string;
  /** The cipher behind `pki`, `aes` at first. */
  Pkcs7CryptAlg: string;
  /** The effective key length of the cipher RC2, in bits. */
  Rc2EffectiveKeyLength: number;
  /** The salt for `pbes1` and `pbes2`. */
  Salt: Buffer;
  /** The key. One that is shorter than `KeyLength` says is filled with zeros. */
  SecretKey: Buffer;
  /** `PKCS1-V1_5`, as at first, or `RSASSA-PSS`. */
  SigningAlg: string;
  /** What is signed beside the data, as JSON. */
  SigningAttributes: string;
  /** The file name in uuencoded text. */
  UuFilename: string;
  /** The access rights in uuencoded text. */
  UuMode: string;
  /** Adds a recipient for `pki`. */
  AddEncryptCert(cert: Cert): void;
  /** Certificates and keys for decrypting and signing, from the bytes of a PFX file. */
  AddPfxSourceData(pfx: Buffer | ArrayBufferView, password: string): boolean;
  /** Certificates and keys for decrypting and signing, from a PFX file. */
  AddPfxSourceFile(path: string, password: string): boolean;
  /** Takes a key out of what `AesKeyWrap` has made. */
  AesKeyUnwrap(kek: string, wrapped: string, encoding: string): string | null;
  /** Encrypts a key with another one of 16, 24 or 32 bytes (RFC 3394). */
  AesKeyWrap(kek: string, keyData: string, encoding: string): string | null;
  /** The bcrypt hash of a password, for storing. */
  BCryptHash(password: string): string | null;
  /** Whether a password fits a bcrypt hash, also one that PHP or htpasswd has made. */
  BCryptVerify(password: string, hash: string): boolean;
  /** The text that bytes mean in the given charset. */
  BytesToString(data: Buffer | ArrayBufferView, charset: string): string | null;
  /** Reverses each 4 bytes. */
  ByteSwap4321(data: Buffer | ArrayBufferView): Bytes;
  /** Forgets the recipients. */
  ClearEncryptCerts(): void;
  /** Compresses bytes by bzip2. */
  CompressBytes(data: Buffer | ArrayBufferView): Bytes;
  /** Compresses bytes by bzip2 and gives encoded text. */
  CompressBytesENC(data: Buffer | ArrayBufferView): string | null;
  /** Compresses a text by bzip2. */
  CompressString(text: string): Bytes;
  /** Compresses a text by bzip2 and gives encoded text. */
  CompressStringENC(text: string): string | null;
  /** The checksum CRC-32 of bytes, as `ZipCrc` gives it. */
  CrcBytes(algorithm: string, data: Buffer | ArrayBufferView): number;
  /** The checksum CRC-32 of a file, as `ZipCrc` gives it; 0 when it can't be read. */
  CrcFile(algorithm: string, path: string): number;
  /** `CrcFile` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  CrcFileAsync(algorithm: string, path: string): Task;
  /** Signs a file and writes the signature to another one. */
  CreateDetachedSignature(inPath: string, signaturePath: string): boolean;
  /** Signs a file and writes it with its signature to another one. */
  CreateP7M(inPath: string, outPath: string): boolean;
  /** Signs a file and writes the signature to another one. */
  CreateP7S(inPath: string, signaturePath: string): boolean;
  /** Decodes a text, such as base64. */
  Decode(text: string, encoding: string): Bytes;
  /** Decodes a text, such as base64, into a text in the given charset. */
  DecodeString(text: string, charset: string, encoding: string): string;
  /** Decrypts the bytes of a `BinData`. They stay when it fails. */
  DecryptBd(data: BinData): boolean;
  /** Decrypts bytes. */
  DecryptBytes(data: Buffer | ArrayBufferView): Bytes;
  /** Decrypts encoded text and gives bytes. */
  DecryptBytesENC(data: string): Bytes;
  /** Decrypts encoded text and gives encoded text. */
  DecryptEncoded(data: string): string | null;
  /** Decrypts a `BinData` and appends the text to a `StringBuilder`. */
  DecryptSb(data: BinData, out: StringBuilder): boolean;
  /** Decrypts encoded text and appends it to a `SecureString`. */
  DecryptSecureENC(data: string, out: SecureString): boolean;
  /** Decrypts what a stream brings, into its sink. */
  DecryptStream(stream: Stream): boolean;
  /** `DecryptStream` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DecryptStreamAsync(stream: Stream): Task;
  /** Decrypts bytes that hold a text. */
  DecryptString(data: Buffer | ArrayBufferView): string | null;
  /** Decrypts encoded text that holds a text. */
  DecryptStringENC(data: string): string | null;
  /** Encodes bytes as text, such as `base64` or `hex`. */
  Encode(data: Buffer | ArrayBufferView, encoding: string): string | null;
  /** Encodes a number of so many bytes as text. */
  EncodeInt(value: number, numBytes: number, littleEndian: boolean, encoding: string): string | null;
  /** Encodes a text in the given charset, such as `base64` or `url`. */
  EncodeString(text: string, charset: string, encoding: string): string | null;
  /** Encrypts the bytes of a `BinData`. They stay when it fails. */
  EncryptBd(data: BinData): boolean;
  /** Encrypts bytes. */
  EncryptBytes(data: Buffer | ArrayBufferView): Bytes;
  /** Encrypts bytes and gives encoded text. */
  EncryptBytesENC(data: Buffer | ArrayBufferView): string | null;
  /** Encrypts bytes that are given as encoded text, and gives encoded text. */
  EncryptEncoded(data: string): string | null;
  /** Encrypts the text of a `StringBuilder` into a `BinData`. */
  EncryptSb(text: StringBuilder, out: BinData): boolean;
  /** Encrypts a `SecureString` and gives encoded text. */
  EncryptSecureENC(text: SecureString): string | null;
  /** Encrypts what a stream brings, into its sink. Keep the tag of GCM: see `QxEncryptFile`. */
  EncryptStream(stream: Stream): boolean;
  /** `EncryptStream` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  EncryptStreamAsync(stream: Stream): Task;
  /** Encrypts a text and gives bytes. */
  EncryptString(text: string): Bytes;
  /** Encrypts a text and gives encoded text. */
  EncryptStringENC(text: string): string | null;
  /** A key made of a password, as encoded text. Guessing is cheap: better take `Pbkdf2`. */
  GenEncodedSecretKey(password: string, encoding: string): string | null;
  /** A key made of a password. Guessing is cheap: better take `Pbkdf2`. */
  GenerateSecretKey(password: string): Bytes;
  /** A new random UUID. */
  GenerateUuid(): string | null;
  /** So many random bytes as encoded text. */
  GenRandomBytesENC(count: number): string | null;
  /** The certificate that has opened the last message. */
  GetDecryptCert(): Cert | null;
  /** The data that is protected along with the message, but not encrypted. */
  GetEncodedAad(encoding: string): string | null;
  /** The tag that GCM has made while encrypting. The reader needs it: see `SetEncodedAuthTag`. */
  GetEncodedAuthTag(encoding: string): string | null;
  /** The `IV` as encoded text. */
  GetEncodedIV(encoding: string): string | null;
  /** The `SecretKey` as encoded text. */
  GetEncodedKey(encoding: string): string | null;
  /** The `Salt` as encoded text. */
  GetEncodedSalt(encoding: string): string | null;
  /** The certificate of the last signer. */
  GetLastCert(): Cert | null;
  /** When a signer has signed, as text. */
  GetSignatureSigningTimeStr(index: number): string | null;
  /** What a signer has signed beside the data, as JSON. Nothing is verified. */
  GetSignedAttributes(index: number, signature: BinData, out: StringBuilder): boolean;
  /** The certificate of a signer by its index. Anybody can make one: compare it with those that you trust. */
  GetSignerCert(index: number): Cert | null;
  /** The certificate of a signer with its issuers. */
  GetSignerCertChain(index: number): CertChain | null;
  /** The hash of a `BinData`, as encoded text. */
  HashBdENC(data: BinData): string | null;
  /** Begins the hash of data that comes in pieces. */
  HashBeginBytes(data: Buffer | ArrayBufferView): boolean;
  /** Begins the hash of data that comes in pieces, with a text. */
  HashBeginString(text: string): boolean;
  /** The hash of bytes. */
  HashBytes(data: Buffer | ArrayBufferView): Bytes;
  /** The hash of bytes, as encoded text. */
  HashBytesENC(data: Buffer | ArrayBufferView): string | null;
  /** The hash of a file. */
  HashFile(path: string): Bytes;
  /** `HashFile` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  HashFileAsync(path: string): Task;
  /** The hash of a file, as encoded text. */
  HashFileENC(path: string): string | null;
  /** `HashFileENC` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  HashFileENCAsync(path: string): Task;
  /** The hash of all pieces. */
  HashFinal(): Bytes;
  /** The hash of all pieces, as encoded text. */
  HashFinalENC(): string | null;
  /** Adds a piece to the hash. */
  HashMoreBytes(data: Buffer | ArrayBufferView): boolean;
  /** Adds a text to the hash. */
  HashMoreString(text: string): boolean;
  /** The hash of a text. */
  HashString(text: string): Bytes;
  /** The hash of a text, as encoded text. */
  HashStringENC(text: string): string | null;
  /** Whether a signature tells its time. */
  HasSignatureSigningTime(index: number): boolean;
  /** A one-time password for a counter (RFC 4226). */
  Hotp(secret: string, secretEncoding: string, counterHex: string, digits: number, offset: number, hashName: string): string | null;
  /** Decompresses what `CompressBytes` has made. */
  InflateBytes(data: Buffer | ArrayBufferView): Bytes;
  /** Decompresses what `CompressBytesENC` has made. */
  InflateBytesENC(data: string): Bytes;
  /** Decompresses what `CompressString` has made. */
  InflateString(data: Buffer | ArrayBufferView): string | null;
  /** Decompresses what `CompressStringENC` has made. */
  InflateStringENC(data: string): string | null;
  /** Details about the last call as JSON, where it has some. */
  LastJsonData(): JsonObject | null;
  /** The authentication code of a `BinData`, as encoded text. */
  MacBdENC(data: BinData): string | null;
  /** The authentication code of bytes. Set the key first: see `SetMacKeyBytes`. */
  MacBytes(data: Buffer | ArrayBufferView): Bytes;
  /** The authentication code of bytes, as encoded text. */
  MacBytesENC(data: Buffer | ArrayBufferView): string | null;
  /** The authentication code of a text. */
  MacString(text: string): Bytes;
  /** The authentication code of a text, as encoded text. */
  MacStringENC(text: string): string | null;
  /** Decrypts as the function `AES_DECRYPT` of MySQL. */
  MySqlAesDecrypt(hex: string, key: string): string | null;
  /** Encrypts as the function `AES_ENCRYPT` of MySQL, into hex. */
  MySqlAesEncrypt(text: string, key: string): string | null;
  /** Replaces the bytes of a `BinData` by a signed message that contains them. */
  OpaqueSignBd(data: BinData): boolean;
  /** A signed message that contains the bytes. */
  OpaqueSignBytes(data: Buffer | ArrayBufferView): Bytes;
  /** A signed message that contains the bytes, as encoded text. */
  OpaqueSignBytesENC(data: Buffer | ArrayBufferView): string | null;
  /** A signed message that contains the text. */
  OpaqueSignString(text: string): Bytes;
  /** A signed message that contains the text, as encoded text. */
  OpaqueSignStringENC(text: string): string | null;
  /** Checks a signed message in a `BinData` and replaces it by what it contains. */
  OpaqueVerifyBd(data: BinData): boolean;
  /** Checks a signed message and gives what it contains. */
  OpaqueVerifyBytes(signedData: Buffer | ArrayBufferView): Bytes;
  /** Checks a signed message that is given as encoded text, and gives what it contains. */
  OpaqueVerifyBytesENC(signedData: string): Bytes;
  /** Checks a signed message and gives the text that it contains. */
  OpaqueVerifyString(signedData: Buffer | ArrayBufferView): string | null;
  /** Checks a signed message that is given as encoded text, and gives the text that it contains. */
  OpaqueVerifyStringENC(signedData: string): string | null;
  /** Makes a key of a password, in an old way. Better take `Pbkdf2`. */
  Pbkdf1(password: string, form: string, hashName: string, salt: string, rounds: number, keyBits: number, encoding: string): string | null;
  /**
   * Makes a key of a password. Many rounds make guessing slow. `form` is the charset of the password, `encoding`
   * that of salt and key.
   */
  Pbkdf2(password: string, form: string, hashName: string, salt: string, rounds: number, keyBits: number, encoding: string): string | null;
  /** The signature value of a signer, taken out of a signature, as encoded text. */
  Pkcs7ExtractDigest(index: number, signature: string): string | null;
  /** Decrypts a file into another one. */
  QxDecryptFile(inPath: string, outPath: string): boolean;
  /** `QxDecryptFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  QxDecryptFileAsync(inPath: string, outPath: string): Task;
  /**
   * Encrypts a file into another one. The tag of GCM is not in it: keep what `GetEncodedAuthTag` gives, or nobody
   * can decrypt the file.
   */
  QxEncryptFile(inPath: string, outPath: string): boolean;
  /** `QxEncryptFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  QxEncryptFileAsync(inPath: string, outPath: string): Task;
  /** Makes a new random `IV`, as long as the cipher needs it. */
  RandomizeIV(): void;
  /** Makes a new random `SecretKey`. */
  RandomizeKey(): void;
  /** The bytes of any file. */
  ReadFile(path: string): Bytes;
  /** Changes the encoding of a text, such as from `hex` to `base64`. */
  ReEncode(text: string, fromEncoding: string, toEncoding: string): string | null;
  /** The certificate with its key for decrypting. */
  SetDecryptCert(cert: Cert): boolean;
  /** A certificate and its key for decrypting. */
  SetDecryptCert2(cert: Cert, key: PrivateKey): boolean;
  /** Data that GCM protects along with the message, but does not encrypt. */
  SetEncodedAad(aad: string, encoding: string): boolean;
  /** The tag that came with the message. Set it before decrypting by GCM, or the call fails. */
  SetEncodedAuthTag(tag: string, encoding: string): boolean;
  /**
   * Sets the `IV` from encoded text. After one that cannot be read, nothing is encrypted or decrypted until there
   * is another.
   */
  SetEncodedIV(iv: string, encoding: string): void;
  /**
   * Sets the `SecretKey` from encoded text, and `KeyLength` by its size. An empty text, or one with letters that
   * its encoding lacks, leaves no key. To open what was once encrypted under such a text, set `SecretKey` to what
   * `Decode` gives.
   */
  SetEncodedKey(key: string, encoding: string): void;
  /** Sets the `Salt` from encoded text. */
  SetEncodedSalt(salt: string, encoding: string): void;
  /** The only recipient for `pki`. */
  SetEncryptCert(cert: Cert): boolean;
  /** The key for authentication codes. */
  SetMacKeyBytes(key: Buffer | ArrayBufferView): boolean;
  /** The key for authentication codes, from encoded text. */
  SetMacKeyEncoded(key: string, encoding: string): boolean;
  /** The key for authentication codes, from a text. */
  SetMacKeyString(key: string): boolean;
  /** Makes the `SecretKey` of a password. Guessing is cheap: better take `Pbkdf2`. */
  SetSecretKeyViaPassword(password: string): void;
  /** The certificate with its key that signs. */
  SetSigningCert(cert: Cert): boolean;
  /** A certificate and its key that sign. */
  SetSigningCert2(cert: Cert, key: PrivateKey): boolean;
  /** Names the signer whom you expect: nobody else counts until you name another one. */
  SetVerifyCert(cert: Cert): boolean;
  /** The signature of a `BinData`, as encoded text. */
  SignBdENC(data: BinData): string | null;
  /** The signature of bytes. */
  SignBytes(data: Buffer | ArrayBufferView): Bytes;
  /** The signature of bytes, as encoded text. */
  SignBytesENC(data: Buffer | ArrayBufferView): string | null;
  /** The signature of a `StringBuilder`, as encoded text. */
  SignSbENC(text: StringBuilder): string | null;
  /** The signature of a text. */
  SignString(text: string): Bytes;
  /** The signature of a text, as encoded text. */
  SignStringENC(text: string): string | null;
  /** The bytes of a text in the given charset. */
  StringToBytes(text: string, charset: string): Bytes;
  /** A one-time password for the time. Authenticator apps show `Totp(secret, 'base32', '', '', 30, 6, -1, 'sha1')`. */
  Totp(secret: string, secretEncoding: string, startTime: string, now: string, stepSeconds: number, digits: number, offset: number, hashName: string): string | null;
  /** The text without an ending, however often it stands there. */
  TrimEndingWith(text: string, ending: string): string | null;
  /** Uses the certificates and keys of a vault. */
  UseCertVault(vault: XmlCertVault): boolean;
  /** Whether a signature fits a `BinData`. Success does not say whose it is: look at `GetSignerCert`. */
  VerifyBdENC(data: BinData, signature: string): boolean;
  /** Whether a signature fits bytes. Success does not say whose it is: look at `GetSignerCert`. */
  VerifyBytes(data: Buffer | ArrayBufferView, signature: Buffer | ArrayBufferView): boolean;
  /** The same as `VerifyBytes`, with the signature as encoded text. */
  VerifyBytesENC(data: Buffer | ArrayBufferView, signature: string): boolean;
  /** Whether a signature in one file fits another one. */
  VerifyDetachedSignature(dataPath: string, signaturePath: string): boolean;
  /** Checks a signed file and writes what it contains to another one. */
  VerifyP7M(signedPath: string, outPath: string): boolean;
  /** Whether a signature in one file fits another one. */
  VerifyP7S(dataPath: string, signaturePath: string): boolean;
  /** Whether a signature fits the text of a `StringBuilder`. */
  VerifySbENC(text: StringBuilder, signature: string): boolean;
  /** Whether a signature fits a text. */
  VerifyString(text: string, signature: Buffer | ArrayBufferView): boolean;
  /** Whether a signature fits a text, with the signature as encoded text. */
  VerifyStringENC(text: string, signature: string): boolean;
  /** Writes bytes to any file. */
  WriteFile(path: string, bytes: Buffer | ArrayBufferView): boolean;
}

/**
 * A request for a certificate: set who you are, then `GenCsrPem` with your key. It is signed with SHA-256, and
 * fails when a field cannot hold its value, such as an umlaut in `EmailAddress`.
 */
export class Csr extends LoggingObject {
  /** The name that the certificate is for, such as a host. */
  CommonName: string;
  /** Your organization. */
  Company: string;
  /** Your department. */
  CompanyDivision: string;
  /** Your country, with two letters. */
  Country: string;
  /** Your e-mail address. */
  EmailAddress: string;
  /** Your city. */
  Locality: string;
  /** Your state. */
  State: string;
  /** Makes the request with a private key, into a `BinData`. */
  GenCsrBd(key: PrivateKey, out: BinData): boolean;
  /** Makes the request with a private key, as PEM. */
  GenCsrPem(key: PrivateKey): string | null;
  /** The public key of a request that was loaded. */
  GetPublicKey(out: PublicKey): boolean;
  /** A part of the name by its id, such as `2.5.4.3`; `2.5.29.17` gives the hosts. */
  GetSubjectField(oid: string): string | null;
  /** Reads a request. */
  LoadCsrPem(pem: string): boolean;
  /**
   * Sets a part of the name by its id, as `UTF8String`, `PrintableString` or `IA5String`. Further hosts are no part
   * of the name: tell them to the authority.
   */
  SetSubjectField(oid: string, value: string, asnType: string): boolean;
}

/** A table in the form CSV. Rows and columns count from 0. */
export class Csv extends LoggingObject {
  /** Cells are read without the blanks around them. */
  AutoTrim: boolean;
  /** Lines end with CR LF, as at first, or LF. */
  Crlf: boolean;
  /**
   * What stands between cells. Unless you set it, loading chooses between `,` and `;`, and takes no other, such as
   * a tab. Rows that are there are read anew with it, not changed.
   */
  Delimiter: string;
  /** Cells may stand between double quotes, as at first. */
  EnableQuotes: boolean;
  /** A backslash takes its meaning from the next character. */
  EscapeBackslash: boolean;
  /** The first line has the names of columns. Set it before loading. */
  HasColumnNames: boolean;
  /** The number of columns. */
  readonly NumColumns: number;
  /** The number of rows, without the names of columns. */
  readonly NumRows: number;
  /** Removes a column. */
  DeleteColumn(column: number): boolean;
  /** Removes a column by its name. */
  DeleteColumnByName(columnName: string): boolean;
  /** Removes a row. */
  DeleteRow(row: number): boolean;
  /** The content of a cell. */
  GetCell(row: number, column: number): string | null;
  /** The content of a cell, in the column of this name. */
  GetCellByName(row: number, columnName: string): string | null;
  /** The name of a column. */
  GetColumnName(column: number): string | null;
  /** The index of a column by its name; -1 when there is none. */
  GetIndex(columnName: string): number;
  /** The number of cells in a row. */
  GetNumCols(row: number): number;
  /** Reads a file in UTF-8, or an older one in Windows-1252. After a failure the table is empty. */
  LoadFile(path: string): boolean;
  /** Reads a file in the given charset. */
  LoadFile2(path: string, charset: string): boolean;
  /** Reads a text. */
  LoadFromString(text: string): boolean;
  /** Whether the row, as a line of text, fits a pattern, in which `*` stands for any characters. */
  RowMatches(row: number, pattern: string, caseSensitive: boolean): boolean;
  /** Writes the table to a file: in the charset of the file that it was read from, if any, else in UTF-8. */
  SaveFile(path: string): boolean;
  /** Writes the table to a file in the given charset. */
  SaveFile2(path: string, charset: string): boolean;
  /** The table as text. */
  SaveToString(): string | null;
  /** Sets the content of a cell, and makes it if it is missing. */
  SetCell(row: number, column: number, content: string): boolean;
  /** Sets the content of a cell, in the column of this name. */
  SetCellByName(row: number, columnName: string, content: string): boolean;
  /** Names a column. */
  SetColumnName(column: number, columnName: string): boolean;
  /** Sorts the rows by a column. */
  SortByColumn(columnName: string, ascending: boolean, caseSensitive: boolean): boolean;
}

/**
 * Agrees on a secret with a peer over an open line (Diffie-Hellman). Both sides take the same prime, send each
 * other what `CreateE` gives, and call `FindK`.
 * - Large numbers are in hex, behind four digits with their length in bits: `0800` for 2048.
 */
export class Dh extends LoggingObject {
  /** The generator. */
  readonly G: number;
  /** The prime, in hex. */
  readonly P: string;
  /** Draws a secret of so many bits and gives the number for the peer. */
  CreateE(bits: number): string | null;
  /** The shared secret, from the number of the peer. */
  FindK(peerE: string): string | null;
  /** Makes a new prime of so many bits. It takes long. */
  GenPG(bits: number, generator: number): boolean;
  /** Sets prime, in hex, and generator. */
  SetPG(prime: string, generator: number): boolean;
  /** Takes a known prime: 1 to 8 stand for 768, 1024, 1536, 2048, 3072, 4096, 6144 and 8192 bits. */
  UseKnownPrime(index: number): void;
}

/** Walks through the files and folders below a folder. */
export class DirTree extends LoggingObject {
  /** The folder to walk through. */
  BaseDir: string;
  /** Whether the walk has ended. */
  readonly DoneIterating: boolean;
  /** The size of the file, right only below 2 GB: ask `FileSize64`. */
  readonly FileSize32: number;
  /** The size of the file. */
  readonly FileSize64: number;
  /** The whole path of the file or folder. */
  readonly FullPath: string;
  /** The same as `FullPath`, in a form of Windows for long paths. */
  readonly FullUncPath: string;
  /** Whether it is a folder. */
  readonly IsDirectory: boolean;
  /** Goes into folders, too, as at first. */
  Recurse: boolean;
  /** The path below `BaseDir`. */
  readonly RelativePath: string;
  /** Goes to the next one; false when there is none. */
  AdvancePosition(): boolean;
  /** Goes to the first one; false when there is none. */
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
  /**
   * What the last check found, as JSON. `domain` has signed, whatever the message says in From; `signedHeaders`
   * names the fields that nobody has changed, and `unsignedBodyBytes` tells how much of the body the signature
   * leaves out.
   */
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
  /** `PrefetchPublicKey` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  PrefetchPublicKeyAsync(selector: string, domain: string): Task;
  /** The key that signs. */
  SetDkimPrivateKey(key: PrivateKey): boolean;
  /** The key that signs with DomainKeys. */
  SetDomainKeyPrivateKey(key: PrivateKey): boolean;
}

/** DSA keys and signatures. */
export class Dsa extends LoggingObject {
  /** The size of the smaller prime in bits, for new keys. */
  GroupSize: number;
  /** The hash to sign or to check. */
  Hash: Buffer;
  /** The generator, in hex. */
  readonly HexG: string;
  /** The prime, in hex. */
  readonly HexP: string;
  /** The smaller prime, in hex. */
  readonly HexQ: string;
  /** The private number, in hex. */
  readonly HexX: string;
  /** The public number, in hex. */
  readonly HexY: string;
  /** The signature that was made, or is to be checked. */
  Signature: Buffer;
  /** Reads a private key from bytes. */
  FromDer(der: Buffer | ArrayBufferView): boolean;
  /** Reads a private key from a file, as DER. */
  FromDerFile(path: string): boolean;
  /** Reads an encrypted private key from PEM. */
  FromEncryptedPem(password: string, pem: string): boolean;
  /** Reads a private key from PEM. */
  FromPem(pem: string): boolean;
  /** Reads a public key from bytes. */
  FromPublicDer(der: Buffer | ArrayBufferView): boolean;
  /** Reads a public key from a file, as DER. */
  FromPublicDerFile(path: string): boolean;
  /** Reads a public key from PEM. */
  FromPublicPem(pem: string): boolean;
  /** Reads a key from XML. */
  FromXml(xml: string): boolean;
  /** Makes a new key of so many bits. */
  GenKey(bits: number): boolean;
  /** Makes a new key with the primes in the bytes. */
  GenKeyFromParamsDer(der: Buffer | ArrayBufferView): boolean;
  /** Makes a new key with the primes in a DER file. */
  GenKeyFromParamsDerFile(path: string): boolean;
  /** Makes a new key with the primes in a PEM text. */
  GenKeyFromParamsPem(pem: string): boolean;
  /** Makes a new key with the primes in a PEM file. */
  GenKeyFromParamsPemFile(path: string): boolean;
  /** The `Hash` as encoded text. */
  GetEncodedHash(encoding: string): string | null;
  /** The `Signature` as encoded text. */
  GetEncodedSignature(encoding: string): string | null;
  /** The text of any file. */
  LoadText(path: string): string | null;
  /** Writes a text to any file. */
  SaveText(text: string, path: string): boolean;
  /** Sets the `Hash` from encoded text. */
  SetEncodedHash(encoding: string, text: string): boolean;
  /** Sets the `Signature` from encoded text. */
  SetEncodedSignature(encoding: string, text: string): boolean;
  /** Sets the `Signature` from its two numbers, as encoded text. */
  SetEncodedSignatureRS(encoding: string, r: string, s: string): boolean;
  /** Sets a private key from its numbers, in hex. */
  SetKeyExplicit(groupBytes: number, p: string, q: string, g: string, x: string): boolean;
  /** Sets a public key from its numbers, in hex. */
  SetPubKeyExplicit(groupBytes: number, p: string, q: string, g: string, y: string): boolean;
  /** Signs the `Hash`: see `Signature`. */
  SignHash(): boolean;
  /** The private key as bytes. */
  ToDer(): Bytes;
  /** Writes the private key to a file, as DER. */
  ToDerFile(path: string): boolean;
  /** The encrypted private key as PEM. */
  ToEncryptedPem(password: string): string | null;
  /** The private key as PEM. */
  ToPem(): string | null;
  /** The public key as bytes. */
  ToPublicDer(): Bytes;
  /** Writes the public key to a file, as DER. */
  ToPublicDerFile(path: string): boolean;
  /** The public key as PEM. */
  ToPublicPem(): string | null;
  /** The key as XML, or only its public part. */
  ToXml(publicOnly: boolean): string | null;
  /** Whether `Signature` fits `Hash`. */
  Verify(): boolean;
  /** Whether the key is sound. */
  VerifyKey(): boolean;
}

/**
 * The fields of a date and time: see `QxDateTime.GetDtObj`. `Month` counts from 1, as one writes it;
 * `StructTmMonth` from 0 and `StructTmYear` from 1900, as in C.
 */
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
  /** Reads what `Serialize` has written. */
  DeSerialize(text: string): void;
  /** All fields as text, such as `2019 3 21 10 15 0 1`. */
  Serialize(): string | null;
}

/** Keys on elliptic curves: signatures and shared secrets. */
export class Ecc extends LoggingObject {
  /** Makes a new key on the curve `secp256r1` (P-256), `secp384r1`, `secp521r1`, `secp192r1` or `secp256k1`. */
  GenEccKey(curveName: string, prng: Prng): PrivateKey | null;
  /** The key that has this private number, as encoded text. */
  GenEccKey2(curveName: string, encodedK: string, encoding: string): PrivateKey | null;
  /** The secret that both sides find from their own private key and the other's public one. */
  SharedSecretENC(privateKey: PrivateKey, publicKey: PublicKey, encoding: string): string | null;
  /** The signature of a hash, both as encoded text. */
  SignHashENC(encodedHash: string, encoding: string, key: PrivateKey, prng: Prng): string | null;
  /** 1 when the signature fits the hash, 0 when not, -1 when it can't be checked. */
  VerifyHashENC(encodedHash: string, encodedSignature: string, encoding: string, key: PublicKey): number;
}

/**
 * An e-mail: header, recipients, text and HTML bodies, pictures, attachments, signatures. `MailMan` and `Imap` send
 * and fetch it.
 * - What was loaded is written byte for byte until it is changed, signatures included, and of a changed e-mail all
 *   that stayed. Only what came encrypted, or inside a signature, is written as it reads; `Imap.AppendMail` keeps
 *   that too.
 * - A load puts `Charset` back. What says how to save and to send, such as `SendEncrypted`, stays as it was set.
 * - While attachments or the text are still on the server, `GetMimeBinary`, `GetMimeBd` and `SaveEml` fail: nobody
 *   could tell from the bytes that something is missing. `GetMime` gives what is here.
 * - `GetMime` and `SaveEml` carry fields of the module's own, whose names begin with `QXX-`: they tell `MailMan`
 *   where bounces go. `GetMimeBinary` has none, and only `SaveEml` and `Imap.AppendMail` name hidden recipients.
 */
export class Email extends LoggingObject {
  /**
   * The HTML body if there is one, else the text. A new value takes the place of what was read; beside an HTML
   * body, one without any tag is the text.
   */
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
  /**
   * A file with addresses, one a line: `MailMan` sends the e-mail to each of them. One that came with a loaded
   * message counts only when it is set again; until then `SendEmail` fails.
   */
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
  /** Saved attachments replace older files of the same name, as at first. When it is off they get new names. */
  OverwriteExisting: boolean;
  /** The cipher of encrypted e-mails, `aes` at first. */
  Pkcs7CryptAlg: string;
  /** The bits of its key, 128 at first. */
  Pkcs7KeyLength: number;
  /** The charset to choose first when a text that is not ASCII needs one. */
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
  AddDataAttachment(filename: string, bytes: Buffer | ArrayBufferView): boolean;
  /** Attaches bytes with a content type. */
  AddDataAttachment2(filename: string, bytes: Buffer | ArrayBufferView, contentType: string): boolean;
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
  /** Adds recipients from a list with commas or semicolons. */
  AddMultipleTo(list: string): boolean;
  /** Certificates and keys for decrypting, from the bytes of a PFX file. Give them before the e-mail is loaded. */
  AddPfxSourceData(pfx: Buffer | ArrayBufferView, password: string): boolean;
  /** Certificates and keys for decrypting, from a PFX file. Give them before the e-mail is loaded. */
  AddPfxSourceFile(path: string, password: string): boolean;
  /** Adds a text body beside the HTML. */
  AddPlainTextAlternativeBody(text: string): boolean;
  /** Adds a picture for the HTML body from a `BinData` and gives its id: write `<img src="cid:...">` with it. */
  AddRelatedBd(filename: string, bytes: BinData): string | null;
  /** Adds a picture from a `BinData` under the name that stands in the HTML. */
  AddRelatedBd2(bytes: BinData, nameInHtml: string): boolean;
  /** Adds a picture for the HTML body and gives its id: write `<img src="cid:...">` with it. */
  AddRelatedData(filename: string, bytes: Buffer | ArrayBufferView): string | null;
  /** Adds a picture under the name that stands in the HTML. */
  AddRelatedData2(bytes: Buffer | ArrayBufferView, nameInHtml: string): void;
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
  /** Adds a recipient. `AddMultipleTo` takes a text such as `Ann <ann@example.com>`. */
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
  AspUnpack2(prefix: string, directory: string, urlPath: string, cleanFiles: boolean): Bytes;
  /** Attaches another e-mail, from its MIME bytes. */
  AttachMessage(mime: Buffer | ArrayBufferView): boolean;
  /** Bytes as they stand in a header field, in the encoding B. */
  BEncodeBytes(bytes: Buffer | ArrayBufferView, charset: string): string | null;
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
  /** Makes an answer to this e-mail, for its sender (`From`), and not for the address in `ReplyTo`. */
  CreateReply(): Email | null;
  /** Writes the HTML body with its pictures to a web archive and gives its path; an empty path: a temporary file. */
  CreateTempMht(path: string): string | null;
  /** Removes all attachments. */
  DropAttachments(): void;
  /** Removes a related item. */
  DropRelatedItem(index: number): void;
  /** Removes all related items, but for files that are only attached there. */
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
  GetAttachmentData(index: number): Bytes;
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
  GetFileContent(path: string): Bytes;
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
  GetMbHeaderField(name: string, charset: string): Bytes;
  /** The HTML body as bytes in the given charset. */
  GetMbHtmlBody(charset: string): Bytes;
  /** The text body as bytes in the given charset. */
  GetMbPlainTextBody(charset: string): Bytes;
  /** The whole e-mail as MIME text, which may be written to a file in UTF-8. */
  GetMime(): string | null;
  /** Appends the whole e-mail to a `BinData`, as MIME. */
  GetMimeBd(out: BinData): boolean;
  /** The whole e-mail as MIME bytes. */
  GetMimeBinary(): Bytes;
  /** Appends the whole e-mail to a `StringBuilder`, as MIME. */
  GetMimeSb(out: StringBuilder): boolean;
  /** The bytes of one of the parts with that content type, such as `image/png`. */
  GetNthBinaryPartOfType(index: number, contentType: string, inlineOnly: boolean, excludeAttachments: boolean): Bytes;
  /** The text of one of the parts with that content type, such as `text/html`. */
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
  GetRelatedData(index: number): Bytes;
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
  /** The whole e-mail as XML. A signature of S/MIME beside the text is not in it: keep signed e-mails as MIME. */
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
  /** Takes over the object that a finished task has made. Whether there is one, `TaskSuccess` of the task tells. */
  LoadTaskResult(task: Task): void;
  /** Loads an e-mail from an XML file. */
  LoadXml(path: string): boolean;
  /** Loads an e-mail from XML text. */
  LoadXmlString(xml: string): boolean;
  /** Bytes as they stand in a header field, in the encoding Q. */
  QEncodeBytes(bytes: Buffer | ArrayBufferView, charset: string): string | null;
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
  /**
   * Saves all attachments into a folder. Older files of the same name are replaced, unless `OverwriteExisting` is
   * off.
   */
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
  SetBinaryBody(bytes: Buffer | ArrayBufferView, contentType: string, disposition: string, filename: string): boolean;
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
  SetFromMimeBytes(mime: Buffer | ArrayBufferView): boolean;
  /** Loads an e-mail from MIME bytes in the given charset. */
  SetFromMimeBytes2(mime: Buffer | ArrayBufferView, charset: string): boolean;
  /** Loads an e-mail from a `StringBuilder` with MIME text. */
  SetFromMimeSb(mime: StringBuilder): boolean;
  /** Loads an e-mail from MIME text. */
  SetFromMimeText(mime: string): boolean;
  /** Loads an e-mail from XML text. */
  SetFromXmlText(xml: string): boolean;
  /** Sets the HTML body and keeps the text beside it. */
  SetHtmlBody(html: string): void;
  /** Sets the HTML body from bytes in the given charset. */
  SetMbHtmlBody(charset: string, html: Buffer | ArrayBufferView): boolean;
  /** Sets the text body from bytes in the given charset. */
  SetMbPlainTextBody(charset: string, text: Buffer | ArrayBufferView): boolean;
  /** Changes the file name of a related item. */
  SetRelatedFilename(index: number, filename: string): boolean;
  /**
   * Wherever the pattern stands in bodies, names, addresses and fields, the replacement will stand in what is sent,
   * but not within attached files. The e-mail itself stays as it is.
   */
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
  /**
   * Replaces attached Zip archives by the files in them. Archives that would become more than 100 times larger
   * stay, if that is more than 64 MB.
   */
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
  /** Takes over the object that a finished task has made. Whether there is one, `TaskSuccess` of the task tells. */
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

/** Files and folders on this machine: read, write, copy, split. */
export class FileAccess extends LoggingObject {
  /** The current folder of the process. */
  readonly CurrentDir: string;
  /** Whether the last read has reached the end of the open file. */
  readonly EndOfFile: boolean;
  /**
   * Why a file did not open: 0 it did, 1 access denied, 2 no such folder, 7 too many files are open, 3 any other
   * reason, also no such file.
   */
  readonly FileOpenError: number;
  /** Why a file did not open, in words. */
  readonly FileOpenErrorMsg: string;
  /** Writes a text to the open file. */
  AppendAnsi(text: string): boolean;
  /** Writes the bytes of a `BinData` to the open file. */
  AppendBd(bytes: BinData): boolean;
  /** Writes the text of a `StringBuilder` to the open file, in the given charset. */
  AppendSb(text: StringBuilder, charset: string): boolean;
  /** Writes a text to the open file, in the given charset. */
  AppendText(text: string, charset: string): boolean;
  /** Writes the byte-order mark of UTF-16 to the open file. */
  AppendUnicodeBOM(): boolean;
  /** Writes the byte-order mark of UTF-8 to the open file. */
  AppendUtf8BOM(): boolean;
  /** Makes the folders that a file would lie in. */
  DirAutoCreate(filePath: string): boolean;
  /** Makes a folder. */
  DirCreate(path: string): boolean;
  /** Deletes an empty folder. */
  DirDelete(path: string): boolean;
  /** Makes a folder, with those above it, unless it is there. */
  DirEnsureExists(path: string): boolean;
  /** Closes the open file. */
  FileClose(): void;
  /** Whether two files have the same content. */
  FileContentsEqual(path1: string, path2: string): boolean;
  /** Copies a file. */
  FileCopy(from: string, to: string, failIfExists: boolean): boolean;
  /** Deletes a file. */
  FileDelete(path: string): boolean;
  /** Whether there is such a file or folder. */
  FileExists(path: string): boolean;
  /** 1 when there is such a file or folder, 0 when there is none, -1 when the system does not tell. */
  FileExists3(path: string): number;
  /** Opens a file with the numbers of `CreateFile` on Windows. `OpenForRead` and its like are easier. */
  FileOpen(path: string, access: number, shareMode: number, disposition: number, attributes: number): boolean;
  /** Reads at most so many bytes from the open file. */
  FileRead(maxBytes: number): Bytes;
  /** Reads at most so many bytes from the open file and appends them to a `BinData`. */
  FileReadBd(maxBytes: number, out: BinData): boolean;
  /** Renames or moves a file. */
  FileRename(from: string, to: string): boolean;
  /** Moves in the open file: `origin` 0 from the start, 1 from here, 2 from the end. */
  FileSeek(offset: number, origin: number): boolean;
  /** The size of a file; -1 from 2 GB on, or when there is none. */
  FileSize(path: string): number;
  /** 0 nothing, 1 a file, 2 a folder, 3 a symbolic link, 4 a shortcut of Windows, 99 another thing, -1 nobody knows. */
  FileType(path: string): number;
  /** Writes bytes to the open file. */
  FileWrite(bytes: Buffer | ArrayBufferView): boolean;
  /** Writes bytes of a `BinData` to the open file, from an offset on; 0 bytes: up to the end. */
  FileWriteBd(bytes: BinData, offset: number, numBytes: number): boolean;
  /** A number with zeros in front, as encoded text, for uploads in blocks. */
  GenBlockId(index: number, length: number, encoding: string): string | null;
  /** The folder in a path. */
  GetDirectoryName(path: string): string | null;
  /** The ending in a path, such as `.gz`. */
  GetExtension(path: string): string | null;
  /** The last part of a path. */
  GetFileName(path: string): string | null;
  /** The last part of a path, without its ending. */
  GetFileNameWithoutExtension(path: string): string | null;
  /** When a file was read (1), made (2) or changed (any other number). */
  GetFileTime(path: string, which: number): QxDateTime | null;
  /** When a file was last changed. */
  GetLastModified(path: string): QxDateTime | null;
  /** How many blocks of this size the open file has. */
  GetNumBlocks(blockSize: number): number;
  /** The path of a new file that is not there yet. */
  GetTempFilename(dir: string, prefix: string): string | null;
  /** Opens a file to write at its end. */
  OpenForAppend(path: string): boolean;
  /** Opens a file to read. */
  OpenForRead(path: string): boolean;
  /** Opens a file to read and write. */
  OpenForReadWrite(path: string): boolean;
  /** Opens an empty file to write. What was in it is lost. */
  OpenForWrite(path: string): boolean;
  /** The bytes of a file as encoded text. */
  ReadBinaryToEncoded(path: string, encoding: string): string | null;
  /** A block of the open file by its index. */
  ReadBlock(index: number, blockSize: number): Bytes;
  /** The bytes of a file. */
  ReadEntireFile(path: string): Bytes;
  /** The text of a file in the given charset. */
  ReadEntireTextFile(path: string, charset: string): string | null;
  /** Joins the parts that `SplitFile` has made. */
  ReassembleFile(dir: string, prefix: string, extension: string, path: string): boolean;
  /** Replaces a text in a file and gives how often it stood there, or -1. */
  ReplaceStrings(path: string, charset: string, find: string, replacement: string): number;
  /** Changes the current folder of the process. */
  SetCurrentDir(path: string): boolean;
  /** Sets when a file was made, read and changed. */
  SetFileTimes(path: string, created: QxDateTime, accessed: QxDateTime, modified: QxDateTime): boolean;
  /** Sets when a file was last changed. */
  SetLastModified(path: string, modified: QxDateTime): boolean;
  /** Splits a file into parts named `prefix1.extension`, `prefix2.extension` and so on. */
  SplitFile(path: string, prefix: string, extension: string, partSize: number, dir: string): boolean;
  /** Makes a symbolic link to a target that is there. A relative one counts from the current folder. */
  SymlinkCreate(target: string, link: string): boolean;
  /** Where a symbolic link points to. */
  SymlinkTarget(link: string): string | null;
  /** Deletes a folder with all that is in it. A path that ends with `.` or `..` is refused. */
  TreeDelete(path: string): boolean;
  /** Writes bytes to a file, in place of what it holds. */
  WriteEntireFile(path: string, bytes: Buffer | ArrayBufferView): boolean;
  /** Writes a text to a file in the given charset, with a byte-order mark if you like. */
  WriteEntireTextFile(path: string, text: string, charset: string, withBom: boolean): boolean;
}

/**
 * Files and folders on an FTP server, in the clear or under TLS: connect, then upload, download, list and mirror.
 * - Only `RequireSslCertVerify` makes the server prove its name.
 * - After a time-out, an abort or a reply that makes no sense the connection is closed: call `Connect` again.
 * - Indexes count in one listing, which deletions and uploads leave as it is, so a loop can delete by index.
 *   `ClearDirCache`, another `ListPattern` and `ChangeRemoteDir` fetch a new one.
 * - A network that ends the data connection of an upload too early can make the server believe that it has the
 *   whole file. `AutoXcrc`, `LargeFileUpload` and uploads after `RestartNext` compare. After a broken connection
 *   let `SyncRemoteTree` compare sizes.
 * - Tree calls work below the current remote folder. `SyncDeleteRemote` wants a local folder that exists, and
 *   `DeleteMatching` a pattern that isn't empty: a mistake deletes nothing.
 */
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
  /** Seconds to wait for a connection. For what follows, TLS included, the time-out for reading counts. */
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
  /** The HTTP proxy to connect through; empty: none. It may have a port, as in `proxy:3128`. */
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
  /**
   * Takes an IPv6 address where a name has both kinds. Once a host could only be reached by IPv4, the process tries
   * that first for all hosts.
   */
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
  /**
   * The versions of TLS to use, such as `TLS 1.1` or `TLS 1.2 or higher`, which is also what an unknown name means;
   * `default`: all.
   */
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
  /** `AppendFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AppendFileAsync(localPath: string, remotePath: string): Task;
  /** Appends bytes to a remote file. */
  AppendFileFromBinaryData(remotePath: string, bytes: Buffer | ArrayBufferView): boolean;
  /** `AppendFileFromBinaryData` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AppendFileFromBinaryDataAsync(remotePath: string, bytes: Buffer | ArrayBufferView): Task;
  /** Appends text to a remote file, in the given charset. */
  AppendFileFromTextData(remotePath: string, text: string, charset: string): boolean;
  /** `AppendFileFromTextData` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AppendFileFromTextDataAsync(remotePath: string, text: string, charset: string): Task;
  /** Changes the current remote folder. */
  ChangeRemoteDir(dir: string): boolean;
  /** `ChangeRemoteDir` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ChangeRemoteDirAsync(dir: string): Task;
  /** Whether there is a connection. It sends nothing. */
  CheckConnection(): boolean;
  /** `CheckConnection` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CheckConnectionAsync(): Task;
  /** Goes on without TLS for commands. Files stay encrypted. */
  ClearControlChannel(): boolean;
  /** `ClearControlChannel` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ClearControlChannelAsync(): Task;
  /** Forgets the listing: the next question fetches a new one. */
  ClearDirCache(): void;
  /** Empties `SessionLog`. */
  ClearSessionLog(): void;
  /** Connects and logs in. A refused login also gives `ConnectFailReason` 7; `ConnectVerified` is true then. */
  Connect(): boolean;
  /** `Connect` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ConnectAsync(): Task;
  /** Connects without a login: `LoginAfterConnectOnly` does the rest. */
  ConnectOnly(): boolean;
  /** `ConnectOnly` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ConnectOnlyAsync(): Task;
  /** Begins TLS on an open connection. */
  ConvertToTls(): boolean;
  /** `ConvertToTls` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ConvertToTlsAsync(): Task;
  /** A list of what `PutTree` would do, for `PutPlan`. */
  CreatePlan(localDir: string): string | null;
  /** `CreatePlan` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  CreatePlanAsync(localDir: string): Task;
  /** Makes a remote folder. */
  CreateRemoteDir(dir: string): boolean;
  /** `CreateRemoteDir` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CreateRemoteDirAsync(dir: string): Task;
  /** Deletes the files that fit the pattern, and gives their number; -1 when one could not be deleted. */
  DeleteMatching(pattern: string): number;
  /** `DeleteMatching` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  DeleteMatchingAsync(pattern: string): Task;
  /** Deletes a remote file. */
  DeleteRemoteFile(path: string): boolean;
  /** `DeleteRemoteFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DeleteRemoteFileAsync(path: string): Task;
  /** Deletes all that is in the current remote folder. */
  DeleteTree(): boolean;
  /** `DeleteTree` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DeleteTreeAsync(): Task;
  /** Tries the login methods of FTP proxies and gives the one that works; 0: none; -1: no proxy answers. */
  DetermineProxyMethod(): number;
  /** `DetermineProxyMethod` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  DetermineProxyMethodAsync(): Task;
  /** Tries TLS modes and kinds of connections and gives an XML report of those that work. */
  DetermineSettings(): string | null;
  /** `DetermineSettings` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  DetermineSettingsAsync(): Task;
  /** The current remote folder with all that is below it, as XML. */
  DirTreeXml(): string | null;
  /** `DirTreeXml` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  DirTreeXmlAsync(): Task;
  /** Says goodbye and closes the connection. */
  Disconnect(): boolean;
  /** `Disconnect` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DisconnectAsync(): Task;
  /** Downloads the current remote folder with all that is below it. */
  DownloadTree(localRoot: string): boolean;
  /** `DownloadTree` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DownloadTreeAsync(localRoot: string): Task;
  /** What the server can do, in its own words. */
  Feat(): string | null;
  /** `Feat` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  FeatAsync(): Task;
  /** When a file was made, by its index in the listing. */
  GetCreateDt(index: number): QxDateTime | null;
  /**
   * `GetCreateDt` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `QxDateTime`
   * takes the result.
   */
  GetCreateDtAsync(index: number): Task;
  /** When a file was made. */
  GetCreateDtByName(name: string): QxDateTime | null;
  /**
   * `GetCreateDtByName` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new
   * `QxDateTime` takes the result.
   */
  GetCreateDtByNameAsync(name: string): Task;
  /** When a file was made, as text. */
  GetCreateTimeByNameStr(name: string): string | null;
  /** `GetCreateTimeByNameStr` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetCreateTimeByNameStrAsync(name: string): Task;
  /** When a file was made, by its index in the listing, as text. */
  GetCreateTimeStr(index: number): string | null;
  /** `GetCreateTimeStr` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetCreateTimeStrAsync(index: number): Task;
  /** The current remote folder. */
  GetCurrentRemoteDir(): string | null;
  /** `GetCurrentRemoteDir` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetCurrentRemoteDirAsync(): Task;
  /** The number of files and folders in the listing, or -1. */
  GetDirCount(): number;
  /** `GetDirCount` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  GetDirCountAsync(): Task;
  /** Downloads a file. For `PercentDone`, turn `AutoGetSizeForProgress` on. */
  GetFile(remotePath: string, localPath: string): boolean;
  /** `GetFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  GetFileAsync(remotePath: string, localPath: string): Task;
  /** Downloads a file and appends it to a `BinData`. */
  GetFileBd(remotePath: string, out: BinData): boolean;
  /** `GetFileBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  GetFileBdAsync(remotePath: string, out: BinData): Task;
  /** The name of a file or folder by its index in the listing. */
  GetFilename(index: number): string | null;
  /** `GetFilename` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetFilenameAsync(index: number): Task;
  /** Downloads a text in the given charset and appends it to a `StringBuilder`. */
  GetFileSb(remotePath: string, charset: string, out: StringBuilder): boolean;
  /** `GetFileSb` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  GetFileSbAsync(remotePath: string, charset: string, out: StringBuilder): Task;
  /** Downloads a file into a stream. */
  GetFileToStream(remotePath: string, out: Stream): boolean;
  /** `GetFileToStream` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  GetFileToStreamAsync(remotePath: string, out: Stream): Task;
  /** The group that a file belongs to, by its index in the listing. */
  GetGroup(index: number): string | null;
  /** `GetGroup` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetGroupAsync(index: number): Task;
  /** Whether an entry of the listing is a folder. */
  GetIsDirectory(index: number): boolean;
  /** `GetIsDirectory` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  GetIsDirectoryAsync(index: number): Task;
  /** Whether an entry of the listing is a symbolic link. */
  GetIsSymbolicLink(index: number): boolean;
  /** `GetIsSymbolicLink` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  GetIsSymbolicLinkAsync(index: number): Task;
  /** When a file was last read, by its index in the listing. */
  GetLastAccessDt(index: number): QxDateTime | null;
  /**
   * `GetLastAccessDt` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `QxDateTime`
   * takes the result.
   */
  GetLastAccessDtAsync(index: number): Task;
  /** When a file was last read. */
  GetLastAccessDtByName(name: string): QxDateTime | null;
  /**
   * `GetLastAccessDtByName` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new
   * `QxDateTime` takes the result.
   */
  GetLastAccessDtByNameAsync(name: string): Task;
  /** When a file was last read, as text. */
  GetLastAccessTimeByNameStr(name: string): string | null;
  /**
   * `GetLastAccessTimeByNameStr` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the
   * result.
   */
  GetLastAccessTimeByNameStrAsync(name: string): Task;
  /** When a file was last read, by its index in the listing, as text. */
  GetLastAccessTimeStr(index: number): string | null;
  /** `GetLastAccessTimeStr` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetLastAccessTimeStrAsync(index: number): Task;
  /** When a file was last changed, by its index in the listing. */
  GetLastModDt(index: number): QxDateTime | null;
  /**
   * `GetLastModDt` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `QxDateTime`
   * takes the result.
   */
  GetLastModDtAsync(index: number): Task;
  /** When a file was last changed. */
  GetLastModDtByName(name: string): QxDateTime | null;
  /**
   * `GetLastModDtByName` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new
   * `QxDateTime` takes the result.
   */
  GetLastModDtByNameAsync(name: string): Task;
  /** When a file was last changed, as text. */
  GetLastModifiedTimeByNameStr(name: string): string | null;
  /**
   * `GetLastModifiedTimeByNameStr` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the
   * result.
   */
  GetLastModifiedTimeByNameStrAsync(name: string): Task;
  /** When a file was last changed, by its index in the listing, as text. */
  GetLastModifiedTimeStr(index: number): string | null;
  /** `GetLastModifiedTimeStr` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetLastModifiedTimeStrAsync(index: number): Task;
  /** The owner of a file by its index in the listing. */
  GetOwner(index: number): string | null;
  /** `GetOwner` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetOwnerAsync(index: number): Task;
  /** The access rights of a file, such as `-rw-r--r--`, by its index in the listing. */
  GetPermissions(index: number): string | null;
  /** `GetPermissions` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetPermissionsAsync(index: number): Task;
  /** How to read `GetPermissions`: `unix`, `netware`, `vms` or `mlst`. */
  GetPermType(index: number): string | null;
  /** `GetPermType` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetPermTypeAsync(index: number): Task;
  /** The bytes of a remote file. */
  GetRemoteFileBinaryData(remotePath: string): Bytes;
  /** `GetRemoteFileBinaryData` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  GetRemoteFileBinaryDataAsync(remotePath: string): Task;
  /** The text of a remote file in the given charset. */
  GetRemoteFileTextC(remotePath: string, charset: string): string | null;
  /** `GetRemoteFileTextC` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetRemoteFileTextCAsync(remotePath: string, charset: string): Task;
  /** The text of a remote file in UTF-8. */
  GetRemoteFileTextData(remotePath: string): string | null;
  /** `GetRemoteFileTextData` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetRemoteFileTextDataAsync(remotePath: string): Task;
  /** The size of a file by its index in the listing; -1 from 2 GB on. */
  GetSize(index: number): number;
  /** `GetSize` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  GetSizeAsync(index: number): Task;
  /** The size of a file by its index in the listing. */
  GetSize64(index: number): number;
  /** The size of a file; -1 from 2 GB on, or when there is none. */
  GetSizeByName(name: string): number;
  /** `GetSizeByName` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  GetSizeByNameAsync(name: string): Task;
  /** The size of a file; -1 when there is none. */
  GetSizeByName64(name: string): number;
  /** The size of a file by its index in the listing, as text. */
  GetSizeStr(index: number): string | null;
  /** `GetSizeStr` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetSizeStrAsync(index: number): Task;
  /** The size of a file, as text. */
  GetSizeStrByName(name: string): string | null;
  /** `GetSizeStrByName` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetSizeStrByNameAsync(name: string): Task;
  /** The certificate of the server. */
  GetSslServerCert(): Cert | null;
  /** The listing as the server writes it. */
  GetTextDirListing(pattern: string): string | null;
  /** `GetTextDirListing` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetTextDirListingAsync(pattern: string): Task;
  /** The listing as XML. */
  GetXmlDirListing(pattern: string): string | null;
  /** `GetXmlDirListing` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetXmlDirListingAsync(pattern: string): Task;
  /** Uploads a file in pieces, and goes on where an earlier try has ended, unless the file has changed since. */
  LargeFileUpload(localPath: string, remotePath: string, chunkSize: number): boolean;
  /** `LargeFileUpload` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  LargeFileUploadAsync(localPath: string, remotePath: string, chunkSize: number): Task;
  /** Logs in after `ConnectOnly`. */
  LoginAfterConnectOnly(): boolean;
  /** `LoginAfterConnectOnly` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  LoginAfterConnectOnlyAsync(): Task;
  /** Downloads the files that fit the pattern, and gives their number; -1 when one failed. */
  MGetFiles(pattern: string, localDir: string): number;
  /** `MGetFiles` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  MGetFilesAsync(pattern: string, localDir: string): Task;
  /** Uploads the local files that fit the pattern, and gives their number; -1 when one failed. */
  MPutFiles(localPattern: string): number;
  /** `MPutFiles` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  MPutFilesAsync(localPattern: string): Task;
  /** The names that fit the pattern, as XML. */
  NlstXml(pattern: string): string | null;
  /** `NlstXml` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  NlstXmlAsync(pattern: string): Task;
  /** Tells the server that the session goes on. */
  Noop(): boolean;
  /** `Noop` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  NoopAsync(): Task;
  /** Uploads a file. */
  PutFile(localPath: string, remotePath: string): boolean;
  /** `PutFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  PutFileAsync(localPath: string, remotePath: string): Task;
  /** Uploads the bytes of a `BinData`. */
  PutFileBd(bytes: BinData, remotePath: string): boolean;
  /** `PutFileBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  PutFileBdAsync(bytes: BinData, remotePath: string): Task;
  /** Uploads bytes. */
  PutFileFromBinaryData(remotePath: string, bytes: Buffer | ArrayBufferView): boolean;
  /** `PutFileFromBinaryData` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  PutFileFromBinaryDataAsync(remotePath: string, bytes: Buffer | ArrayBufferView): Task;
  /** Uploads a text in the given charset. */
  PutFileFromTextData(remotePath: string, text: string, charset: string): boolean;
  /** `PutFileFromTextData` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  PutFileFromTextDataAsync(remotePath: string, text: string, charset: string): Task;
  /** Uploads the text of a `StringBuilder` in the given charset. */
  PutFileSb(text: StringBuilder, charset: string, includeBom: boolean, remotePath: string): boolean;
  /** `PutFileSb` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  PutFileSbAsync(text: StringBuilder, charset: string, includeBom: boolean, remotePath: string): Task;
  /** Does what a plan of `CreatePlan` lists. What is done is noted in a file, so that a second try goes on there. */
  PutPlan(plan: string, doneFile: string): boolean;
  /** `PutPlan` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  PutPlanAsync(plan: string, doneFile: string): Task;
  /** Uploads a local folder with all that is below it into the current remote one. */
  PutTree(localDir: string): boolean;
  /** `PutTree` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  PutTreeAsync(localDir: string): Task;
  /** Sends a command as it is. */
  Quote(command: string): boolean;
  /** `Quote` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  QuoteAsync(command: string): Task;
  /** Removes an empty remote folder. */
  RemoveRemoteDir(dir: string): boolean;
  /** `RemoveRemoteDir` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  RemoveRemoteDirAsync(dir: string): Task;
  /** Renames or moves a remote file or folder. */
  RenameRemoteFile(from: string, to: string): boolean;
  /** `RenameRemoteFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  RenameRemoteFileAsync(from: string, to: string): Task;
  /** Sends a command and gives the reply. */
  SendCommand(command: string): string | null;
  /** `SendCommand` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  SendCommandAsync(command: string): Task;
  /** Compresses transfers from now on. */
  SetModeZ(): boolean;
  /** `SetModeZ` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SetModeZAsync(): Task;
  /** `SyncLocalTree` and `SyncLocalDir` pass over files that are older than this; empty: over none. */
  SetOldestDateStr(date: string): void;
  /** Turns on `Microsoft-TLS-1.2-Workaround`, for some old servers, or off with `No-` before it. */
  SetOption(name: string): boolean;
  /** Sets when a remote file was last changed, with a date such as `Tue, 20 Jan 2026 10:00:00 GMT`. */
  SetRemoteFileDateTimeStr(date: string, path: string): boolean;
  /** `SetRemoteFileDateTimeStr` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SetRemoteFileDateTimeStrAsync(date: string, path: string): Task;
  /** Sets when a remote file was last changed. */
  SetRemoteFileDt(time: QxDateTime, path: string): boolean;
  /** `SetRemoteFileDt` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SetRemoteFileDtAsync(time: QxDateTime, path: string): Task;
  /** The same as `Password`, from a `SecureString`. */
  SetSecurePassword(password: SecureString): boolean;
  /**
   * What the certificate of the server must have: `SubjectDN`, `SubjectCN`, `IssuerDN` or `IssuerCN` with its
   * value.
   */
  SetSslCertRequirement(name: string, value: string): void;
  /** The certificate, with its private key, that a server gets to see when it asks for one. A failure leaves none. */
  SetSslClientCert(cert: Cert): boolean;
  /** The client certificate with its private key from PEM, as a text or a path. */
  SetSslClientCertPem(pemOrPath: string, password: string): boolean;
  /** The client certificate with its private key from a PFX file. */
  SetSslClientCertPfx(path: string, password: string): boolean;
  /** Files are texts from now on: line ends are converted on their way. */
  SetTypeAscii(): boolean;
  /** `SetTypeAscii` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SetTypeAsciiAsync(): Task;
  /** Files go over as they are, as at first. */
  SetTypeBinary(): boolean;
  /** `SetTypeBinary` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SetTypeBinaryAsync(): Task;
  /** Sends a command that only this kind of server knows. */
  Site(params: string): boolean;
  /** `Site` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SiteAsync(params: string): Task;
  /** Waits that many milliseconds and blocks the script meanwhile. */
  SleepMs(ms: number): void;
  /** What the server says about the session. */
  Stat(): string | null;
  /** `Stat` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  StatAsync(): Task;
  /** Deletes remote files that the local folder does not have. */
  SyncDeleteRemote(localRoot: string): boolean;
  /** `SyncDeleteRemote` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SyncDeleteRemoteAsync(localRoot: string): Task;
  /** The same as `SyncLocalTree`, without the folders below. */
  SyncLocalDir(localRoot: string, mode: number): boolean;
  /** `SyncLocalDir` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SyncLocalDirAsync(localRoot: string, mode: number): Task;
  /**
   * Downloads what a local folder lacks. Mode 0 all, 1 missing, 2 missing and newer, 3 newer that exist, 5 missing
   * or of other size, 6 missing, newer or of other size.
   */
  SyncLocalTree(localRoot: string, mode: number): boolean;
  /** `SyncLocalTree` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SyncLocalTreeAsync(localRoot: string, mode: number): Task;
  /**
   * Uploads what the current remote folder lacks. Mode 0 all, 1 missing, 2 missing and newer, 3 newer that exist, 4
   * missing or of other size, 5 missing, newer or of other size.
   */
  SyncRemoteTree(localRoot: string, mode: number): boolean;
  /** `SyncRemoteTree` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SyncRemoteTreeAsync(localRoot: string, mode: number): Task;
  /**
   * The same as `SyncRemoteTree`, with or without the folders below. `previewOnly` sends nothing: see
   * `SyncPreview`.
   */
  SyncRemoteTree2(localRoot: string, mode: number, recurse: boolean, previewOnly: boolean): boolean;
  /** `SyncRemoteTree2` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SyncRemoteTree2Async(localRoot: string, mode: number, recurse: boolean, previewOnly: boolean): Task;
  /** What kind of system the server is. */
  Syst(): string | null;
  /** `Syst` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  SystAsync(): Task;
}

/** Settings of the whole process. */
export class Global extends LoggingObject {
  /** The system's code page. Setting it changes nothing. */
  AnsiCodePage: number;
  /** The version of NTLM logins: 2, as at first, or 1. */
  DefaultNtlmVersion: number;
  /** It is only stored. */
  DefaultUtf8: boolean;
  /** Milliseconds for which `EnableDnsCaching` remembers an address; 0: for ever. */
  DnsTimeToLive: number;
  /** Remembers the addresses of hosts. */
  EnableDnsCaching: boolean;
  /** How many tasks run at once, 100 at first. The others wait. */
  MaxThreads: number;
  /** New objects take an IPv6 address where a name has both kinds. */
  PreferIpv6: boolean;
  /** The file to which `ThreadPoolLogLine` writes; empty: none. */
  ThreadPoolLogPath: string;
  /** Writes signed and encrypted data in pieces, for some old programs. */
  UsePkcsConstructedEncoding: boolean;
  /** Forgets the addresses of hosts. */
  DnsClearCache(): boolean;
  /** Always true: threads end by themselves. */
  FinalizeThreadPool(): boolean;
  /** Writes a line to `ThreadPoolLogPath`. */
  ThreadPoolLogLine(text: string): boolean;
}

/** Gzip files and data. */
export class Gzip extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /** The comment in the header. */
  Comment: string;
  /** From 0, no compression, to 9, the smallest; 6 at first. */
  CompressionLevel: number;
  /** Other data in the header. */
  ExtraData: Buffer;
  /** The file name in the header. */
  Filename: string;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** When the file was last changed, as the header says. */
  LastModStr: string;
  /** Decompressed files are as new, and don't get the time in the header. */
  UseCurrentDate: boolean;
  /** Compresses the bytes of a `BinData`. */
  CompressBd(data: BinData): boolean;
  /** `CompressBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CompressBdAsync(data: BinData): Task;
  /**
   * Compresses a file. `outPath` may be a folder. `inPath`, as it is given, and the time of the file go into the
   * header: `CompressFile2` takes another name.
   */
  CompressFile(inPath: string, outPath: string): boolean;
  /** `CompressFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CompressFileAsync(inPath: string, outPath: string): Task;
  /** Compresses a file, with another name in the header. */
  CompressFile2(inPath: string, storedName: string, outPath: string): boolean;
  /** `CompressFile2` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CompressFile2Async(inPath: string, storedName: string, outPath: string): Task;
  /** Compresses a file into memory. */
  CompressFileToMem(inPath: string): Bytes;
  /** `CompressFileToMem` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  CompressFileToMemAsync(inPath: string): Task;
  /** Compresses bytes. */
  CompressMemory(input: Buffer | ArrayBufferView): Bytes;
  /** `CompressMemory` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  CompressMemoryAsync(input: Buffer | ArrayBufferView): Task;
  /** Compresses bytes into a file. */
  CompressMemToFile(input: Buffer | ArrayBufferView, outPath: string): boolean;
  /** `CompressMemToFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CompressMemToFileAsync(input: Buffer | ArrayBufferView, outPath: string): Task;
  /** Compresses a text in the given charset. */
  CompressString(text: string, charset: string): Bytes;
  /** `CompressString` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  CompressStringAsync(text: string, charset: string): Task;
  /** Compresses a text and gives encoded text. */
  CompressStringENC(text: string, charset: string, encoding: string): string | null;
  /** Compresses a text into a file. */
  CompressStringToFile(text: string, charset: string, outPath: string): boolean;
  /** `CompressStringToFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CompressStringToFileAsync(text: string, charset: string, outPath: string): Task;
  /** Decodes a text, such as base64. */
  Decode(encoded: string, encoding: string): Bytes;
  /** The same as `CompressStringENC`, without the gzip header. */
  DeflateStringENC(text: string, charset: string, encoding: string): string | null;
  /** Encodes bytes as text, such as base64. */
  Encode(bytes: Buffer | ArrayBufferView, encoding: string): string | null;
  /** Whether a file begins as gzip data does. The header fills the properties. */
  ExamineFile(path: string): boolean;
  /** Whether bytes begin as gzip data does. The header fills the properties. */
  ExamineMemory(input: Buffer | ArrayBufferView): boolean;
  /** When the file was last changed, as the header says. */
  GetDt(): QxDateTime | null;
  /** Decompresses what `DeflateStringENC` has made. */
  InflateStringENC(encoded: string, charset: string, encoding: string): string | null;
  /** The bytes of any file. */
  ReadFile(path: string): Bytes;
  /** Sets the time in the header. */
  SetDt(time: QxDateTime): boolean;
  /** Decompresses the bytes of a `BinData`. They stay when it fails. */
  UncompressBd(data: BinData): boolean;
  /** `UncompressBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  UncompressBdAsync(data: BinData): Task;
  /** Decompresses a file. `outPath` may be a folder; when it is empty, the header names the new file. */
  UncompressFile(inPath: string, outPath: string): boolean;
  /** `UncompressFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  UncompressFileAsync(inPath: string, outPath: string): Task;
  /** Decompresses a file into memory. */
  UncompressFileToMem(inPath: string): Bytes;
  /** `UncompressFileToMem` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  UncompressFileToMemAsync(inPath: string): Task;
  /** Decompresses a file that holds text in the given charset. */
  UncompressFileToString(inPath: string, charset: string): string | null;
  /** `UncompressFileToString` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  UncompressFileToStringAsync(inPath: string, charset: string): Task;
  /** Decompresses bytes. */
  UncompressMemory(input: Buffer | ArrayBufferView): Bytes;
  /** `UncompressMemory` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  UncompressMemoryAsync(input: Buffer | ArrayBufferView): Task;
  /** Decompresses bytes into a file. */
  UncompressMemToFile(input: Buffer | ArrayBufferView, outPath: string): boolean;
  /** `UncompressMemToFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  UncompressMemToFileAsync(input: Buffer | ArrayBufferView, outPath: string): Task;
  /** Decompresses text in the given charset. */
  UncompressString(input: Buffer | ArrayBufferView, charset: string): string | null;
  /** `UncompressString` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  UncompressStringAsync(input: Buffer | ArrayBufferView, charset: string): Task;
  /** Decompresses what `CompressStringENC` has made. */
  UncompressStringENC(encoded: string, charset: string, encoding: string): string | null;
  /** Extracts a compressed Tar archive into a folder. `noAbsolute` keeps absolute paths inside of it. */
  UnTarGz(path: string, directory: string, noAbsolute: boolean): boolean;
  /** `UnTarGz` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  UnTarGzAsync(path: string, directory: string, noAbsolute: boolean): Task;
  /** Writes bytes to any file. */
  WriteFile(path: string, bytes: Buffer | ArrayBufferView): boolean;
  /** Unpacks an XFDL form. */
  XfdlToXml(xfdl: string): string | null;
}

/** Texts or numbers under keys. */
export class Hashtable extends TolvaneObject {
  /** Adds what `ToXmlSb` has written. */
  AddFromXmlSb(xml: StringBuilder): boolean;
  /** Stores a number under a key. */
  AddInt(key: string, value: number): boolean;
  /** Adds keys and values from a text such as `a=1&b=x%20y`. */
  AddQueryParams(queryParams: string): boolean;
  /** Stores a text under a key. */
  AddStr(key: string, value: string): boolean;
  /** Removes all keys. */
  Clear(): void;
  /** Removes all keys and makes room for so many. */
  ClearWithNewCapacity(capacity: number): boolean;
  /** Whether there is such a key. */
  Contains(key: string): boolean;
  /** Whether there is this number as a key. */
  ContainsIntKey(key: number): boolean;
  /** Appends all keys to a list, in no order. */
  GetKeys(out: StringTable): boolean;
  /** The number under a key. */
  LookupInt(key: string): number;
  /** The text under a key. */
  LookupStr(key: string): string | null;
  /** Removes a key. */
  Remove(key: string): boolean;
  /** Appends all of it to a `StringBuilder`, as XML. */
  ToXmlSb(out: StringBuilder): boolean;
}

/** Makes plain text of HTML. */
export class HtmlToText extends LoggingObject {
  /** Decodes symbols such as `&rarr;`, as at first. Letters and signs such as `&eacute;` and `&amp;` always are. */
  DecodeHtmlEntities: boolean;
  /** After so many characters lines wrap; 0: nowhere. */
  RightMargin: number;
  /** Leaves out the addresses of links. */
  SuppressLinks: boolean;
  /** The text of any file in the given charset. */
  ReadFileToString(path: string, charset: string): string | null;
  /** The text of an HTML page. */
  ToText(html: string): string | null;
  /** Writes a text to any file, in the given charset. */
  WriteStringToFile(text: string, path: string, charset: string): boolean;
}

/** Makes well-formed XML of any HTML, so that `Xml` can read it. Texts stand in elements of their own, named `text`. */
export class HtmlToXml extends LoggingObject {
  /** Leaves out tags that HTML does not know. */
  DropCustomTags: boolean;
  /** The HTML to convert. */
  Html: string;
  /** What `&nbsp;` becomes: 0 a space, 1 the character itself, 2 nothing. */
  Nbsp: number;
  /** The charset that the XML names; empty: that of the page, or `utf-8`. */
  XmlCharset: string;
  /** Converts an HTML file into an XML file, in `iso-8859-1` when neither `XmlCharset` nor the page names a charset. */
  ConvertFile(htmlPath: string, xmlPath: string): boolean;
  /** Leaves out a tag, such as `b`. Its content stays. */
  DropTagType(name: string): void;
  /** Leaves out tags such as `b`, `i` and `font`, as at first. */
  DropTextFormattingTags(): void;
  /** The bytes of any file. */
  ReadFile(path: string): Bytes;
  /** The text of any file in the given charset. */
  ReadFileToString(path: string, charset: string): string | null;
  /** The HTML to convert, from a `BinData`. */
  SetHtmlBd(bytes: BinData): boolean;
  /** The HTML to convert, from bytes. */
  SetHtmlBytes(bytes: Buffer | ArrayBufferView): void;
  /** The HTML to convert, from a file. */
  SetHtmlFromFile(path: string): boolean;
  /** The XML. */
  ToXml(): string | null;
  /** Puts the XML into a `StringBuilder`. */
  ToXmlSb(out: StringBuilder): boolean;
  /** Takes back `DropTagType`. */
  UndropTagType(name: string): void;
  /** Keeps tags such as `b`, `i` and `font`. */
  UndropTextFormattingTags(): void;
  /** Writes bytes to any file. */
  WriteFile(path: string, bytes: Buffer | ArrayBufferView): boolean;
  /** Writes a text to any file, in the given charset. */
  WriteStringToFile(text: string, path: string, charset: string): boolean;
}

/**
 * An HTTP client: pages, downloads, forms, JSON and XML services, Amazon S3. Set it up once and make many requests
 * with it: they share its settings, cookies and connections.
 * - An object makes one request at a time, also when they are tasks, and a task uses the settings that the object
 *   has when it runs. So take an object for each login, and for many requests at once.
 * - What gives a text, bytes or a file fails on a status from 400 on, `Download...` from 300 on: `LastStatus` and
 *   `LastResponseBody` tell more. What gives an `HttpResponse` succeeds: look at its `StatusCode`.
 * - The certificate of a server is checked only with `RequireSslCertVerify`.
 * - A file of the type `application/gzip` comes as it is, and unpacked only from methods that give a text.
 * - `Login` and `Password` go out unasked over https, and over http only with `BasicAuth`; other logins wait until
 *   the server asks. A login in a URL is for that call alone. A redirect to another host or port takes no login,
 *   token or cookie along.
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
  /**
   * The host of the service, for stores that are not Amazon's. The bucket goes in front of it: `box.example.com`.
   * For a store that wants it in the path, there are `Rest` and `AuthAws`.
   */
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
  /** Seconds to wait for a connection. For what follows, TLS included, the time-out for reading counts. */
  ConnectTimeout: number;
  /** The folder for cookies, which is made if need be, or `memory`. Without one, cookies are neither kept nor sent. */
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
  /** It is only stored. */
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
  /** The status of the last response, such as 404; 0 when there was none. */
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
  /** It is only stored: how long a response counts as fresh, the server says, or `DefaultFreshPeriod`. */
  MaxFreshPeriod: number;
  /**
   * The most bytes that a response may have; 0: no limit. Even then, a compressed one that takes more than 256 MB
   * of memory is refused once it has grown to 100 times its size.
   */
  MaxResponseSize: number;
  /** Longer URLs are refused. */
  MaxUrlLen: number;
  /** Calls itself a Firefox browser: see `UserAgent`. */
  MimicFireFox: boolean;
  /** Calls itself an Internet Explorer: see `UserAgent`. */
  MimicIE: boolean;
  /** It is only stored: how long a response counts as fresh, the server says, or `DefaultFreshPeriod`. */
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
  /**
   * Takes an IPv6 address where a name has both kinds. Once a host could only be reached by IPv4, the process tries
   * that first for all hosts.
   */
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
  /** Seconds without a byte from the server after which a call gives up. */
  ReadTimeout: number;
  /** The verb that follows a redirect with the status 302, `GET` at first. The `Quick...` methods keep theirs. */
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
  /**
   * The versions of TLS to use, such as `TLS 1.1` or `TLS 1.2 or higher`, which is also what an unknown name means;
   * `default`: all.
   */
  SslProtocol: string;
  /**
   * A file into which response bodies go in place of the memory, but not those of the `Quick...` methods. What came
   * before a failure stays.
   */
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
  /** Puts responses into the cache, but for those to requests with a login. It needs a cache root. */
  UpdateCache: boolean;
  /** Without a proxy of its own, uses the one that the environment of the process names. */
  UseIEProxy: boolean;
  /** What the client calls itself: a Firefox browser, if you set nothing. */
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
  /** `CloseAllConnections` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CloseAllConnectionsAsync(): Task;
  /** Makes the question to an OCSP responder, whether certificates were revoked. */
  CreateOcspRequest(description: JsonObject, out: BinData): boolean;
  /** Makes the question to a time-stamp authority, for the hash of your document. */
  CreateTimestampRequest(hashAlgorithm: string, hash: string, policyOid: string, addNonce: boolean, requestTsaCert: boolean, out: BinData): boolean;
  /** Forgets the addresses of hosts: the next connect asks again. */
  DnsCacheClear(): void;
  /** Fetches a file. What came before a failure stays: `ResumeDownload` goes on from there. */
  Download(url: string, path: string): boolean;
  /** `Download` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DownloadAsync(url: string, path: string): Task;
  /** Fetches a file and appends it to one that is there. */
  DownloadAppend(url: string, path: string): boolean;
  /** `DownloadAppend` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DownloadAppendAsync(url: string, path: string): Task;
  /** Fetches a file into a `BinData`, in place of what it holds. */
  DownloadBd(url: string, out: BinData): boolean;
  /** `DownloadBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DownloadBdAsync(url: string, out: BinData): Task;
  /** Fetches a file and gives only its hash. */
  DownloadHash(url: string, hashAlgorithm: string, encoding: string): string | null;
  /** `DownloadHash` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  DownloadHashAsync(url: string, hashAlgorithm: string, encoding: string): Task;
  /**
   * Fetches a text in the given charset and appends it to a `StringBuilder`. Empty: the charset that the server
   * names.
   */
  DownloadSb(url: string, charset: string, out: StringBuilder): boolean;
  /** `DownloadSb` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DownloadSbAsync(url: string, charset: string, out: StringBuilder): Task;
  /** The URL to which an HTML page sends the browser on. */
  ExtractMetaRefreshUrl(html: string): string | null;
  /** An access token for a service account of Google's, whose key the certificate has. */
  G_SvcOauthAccessToken(iss: string, scope: string, sub: string, numSec: number, cert: Cert): string | null;
  /** `G_SvcOauthAccessToken` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  G_SvcOauthAccessTokenAsync(iss: string, scope: string, sub: string, numSec: number, cert: Cert): Task;
  /** The same as `G_SvcOauthAccessToken`, with claims of your own: `iss`, `scope`, `sub`, `aud`. */
  G_SvcOauthAccessToken2(claims: Hashtable, numSec: number, cert: Cert): string | null;
  /** `G_SvcOauthAccessToken2` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  G_SvcOauthAccessToken2Async(claims: Hashtable, numSec: number, cert: Cert): Task;
  /** The time now, in the form that HTTP uses. */
  GenTimeStamp(): string | null;
  /** The path of a cache root. */
  GetCacheRoot(index: number): string | null;
  /** The cookies for a host, as XML. */
  GetCookieXml(domain: string): string | null;
  /** The host in a URL. */
  GetDomain(url: string): string | null;
  /** Fetches only the header, also that of a redirect. */
  GetHead(url: string): HttpResponse | null;
  /**
   * `GetHead` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `HttpResponse` takes
   * the result.
   */
  GetHeadAsync(url: string): Task;
  /** The value of a field that goes along with requests. */
  GetRequestHeader(name: string): string | null;
  /** The certificate that a server shows. */
  GetServerSslCert(host: string, port: number): Cert | null;
  /**
   * `GetServerSslCert` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `Cert`
   * takes the result.
   */
  GetServerSslCertAsync(host: string, port: number): Task;
  /** The path in a URL. */
  GetUrlPath(url: string): string | null;
  /** Whether a field of that name goes along with requests. */
  HasRequestHeader(name: string): boolean;
  /**
   * Takes the answer of an OCSP responder apart. Gives its status, 0 for a good answer, or -1. It does not check
   * who signed the answer.
   */
  ParseOcspReply(reply: BinData, out: JsonObject): number;
  /**
   * Sends bytes with any verb. `md5` adds a checksum field, `gzip` compresses the body. Without a whole answer, the
   * response has the status 0.
   */
  PBinary(verb: string, url: string, body: Buffer | ArrayBufferView, contentType: string, md5: boolean, gzip: boolean): HttpResponse | null;
  /**
   * `PBinary` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `HttpResponse` takes
   * the result.
   */
  PBinaryAsync(verb: string, url: string, body: Buffer | ArrayBufferView, contentType: string, md5: boolean, gzip: boolean): Task;
  /** The same as `PBinary`, with the bytes of a `BinData`. */
  PBinaryBd(verb: string, url: string, body: BinData, contentType: string, md5: boolean, gzip: boolean): HttpResponse | null;
  /**
   * `PBinaryBd` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `HttpResponse`
   * takes the result.
   */
  PBinaryBdAsync(verb: string, url: string, body: BinData, contentType: string, md5: boolean, gzip: boolean): Task;
  /** Posts bytes and gives the text of the answer. `md5` adds a checksum field, `gzip` compresses the body. */
  PostBinary(url: string, body: Buffer | ArrayBufferView, contentType: string, md5: boolean, gzip: boolean): string | null;
  /** `PostBinary` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  PostBinaryAsync(url: string, body: Buffer | ArrayBufferView, contentType: string, md5: boolean, gzip: boolean): Task;
  /** Posts JSON as `application/json`. For an object give `JSON.stringify(object)`. */
  PostJson(url: string, json: string): HttpResponse | null;
  /**
   * `PostJson` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `HttpResponse`
   * takes the result.
   */
  PostJsonAsync(url: string, json: string): Task;
  /** Posts JSON with a content type of your own. */
  PostJson2(url: string, contentType: string, json: string): HttpResponse | null;
  /**
   * `PostJson2` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `HttpResponse`
   * takes the result.
   */
  PostJson2Async(url: string, contentType: string, json: string): Task;
  /** Posts a `JsonObject`. */
  PostJson3(url: string, contentType: string, json: JsonObject): HttpResponse | null;
  /**
   * `PostJson3` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `HttpResponse`
   * takes the result.
   */
  PostJson3Async(url: string, contentType: string, json: JsonObject): Task;
  /** Posts the parameters of a request as a form. */
  PostUrlEncoded(url: string, request: HttpRequest): HttpResponse | null;
  /**
   * `PostUrlEncoded` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new
   * `HttpResponse` takes the result.
   */
  PostUrlEncodedAsync(url: string, request: HttpRequest): Task;
  /** Posts XML in the given charset. */
  PostXml(url: string, xml: string, charset: string): HttpResponse | null;
  /**
   * `PostXml` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `HttpResponse` takes
   * the result.
   */
  PostXmlAsync(url: string, xml: string, charset: string): Task;
  /** Sends a text with any verb, in the given charset. Without a whole answer, the response has the status 0. */
  PText(verb: string, url: string, text: string, charset: string, contentType: string, md5: boolean, gzip: boolean): HttpResponse | null;
  /**
   * `PText` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `HttpResponse` takes
   * the result.
   */
  PTextAsync(verb: string, url: string, text: string, charset: string, contentType: string, md5: boolean, gzip: boolean): Task;
  /** The same as `PText`, with the text of a `StringBuilder`. */
  PTextSb(verb: string, url: string, text: StringBuilder, charset: string, contentType: string, md5: boolean, gzip: boolean): HttpResponse | null;
  /**
   * `PTextSb` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `HttpResponse` takes
   * the result.
   */
  PTextSbAsync(verb: string, url: string, text: StringBuilder, charset: string, contentType: string, md5: boolean, gzip: boolean): Task;
  /** Puts bytes and gives the text of the answer. `md5` adds a checksum field, `gzip` compresses the body. */
  PutBinary(url: string, body: Buffer | ArrayBufferView, contentType: string, md5: boolean, gzip: boolean): string | null;
  /** `PutBinary` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  PutBinaryAsync(url: string, body: Buffer | ArrayBufferView, contentType: string, md5: boolean, gzip: boolean): Task;
  /** Puts a text, in the given charset, and gives the text of the answer. */
  PutText(url: string, text: string, charset: string, contentType: string, md5: boolean, gzip: boolean): string | null;
  /** `PutText` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  PutTextAsync(url: string, text: string, charset: string, contentType: string, md5: boolean, gzip: boolean): Task;
  /** Sends a DELETE request and gives the text of the answer. */
  QuickDeleteStr(url: string): string | null;
  /** `QuickDeleteStr` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  QuickDeleteStrAsync(url: string): Task;
  /** Fetches bytes. A status from 400 on is a failure. */
  QuickGet(url: string): Bytes;
  /** `QuickGet` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  QuickGetAsync(url: string): Task;
  /** Fetches bytes into a `BinData`. */
  QuickGetBd(url: string, out: BinData): boolean;
  /** `QuickGetBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  QuickGetBdAsync(url: string, out: BinData): Task;
  /** Fetches a page with its header. It succeeds whatever the status is: look at its `StatusCode`. */
  QuickGetObj(url: string): HttpResponse | null;
  /**
   * `QuickGetObj` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `HttpResponse`
   * takes the result.
   */
  QuickGetObjAsync(url: string): Task;
  /** Fetches a text into a `StringBuilder`. */
  QuickGetSb(url: string, out: StringBuilder): boolean;
  /** `QuickGetSb` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  QuickGetSbAsync(url: string, out: StringBuilder): Task;
  /** Fetches a text. A status from 400 on is a failure: `LastStatus` and `LastResponseBody` tell more. */
  QuickGetStr(url: string): string | null;
  /** `QuickGetStr` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  QuickGetStrAsync(url: string): Task;
  /** Sends a PUT request without a body and gives the text of the answer. */
  QuickPutStr(url: string): string | null;
  /** `QuickPutStr` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  QuickPutStrAsync(url: string): Task;
  /** Sends a request without a body, with any verb. */
  QuickRequest(verb: string, url: string): HttpResponse | null;
  /**
   * `QuickRequest` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `HttpResponse`
   * takes the result.
   */
  QuickRequestAsync(verb: string, url: string): Task;
  /** Removes a field that goes along with requests. */
  RemoveRequestHeader(name: string): void;
  /** The request that `QuickGetStr` would send. Nothing is sent. */
  RenderGet(url: string): string | null;
  /** Fetches what a file still lacks, or all of it when there is no file yet. */
  ResumeDownload(url: string, path: string): boolean;
  /** `ResumeDownload` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ResumeDownloadAsync(url: string, path: string): Task;
  /** Fetches what a `BinData` still lacks of the file. */
  ResumeDownloadBd(url: string, out: BinData): boolean;
  /** `ResumeDownloadBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ResumeDownloadBdAsync(url: string, out: BinData): Task;
  /** Makes a bucket. */
  S3_CreateBucket(bucket: string): boolean;
  /** `S3_CreateBucket` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  S3_CreateBucketAsync(bucket: string): Task;
  /** Deletes an empty bucket. */
  S3_DeleteBucket(bucket: string): boolean;
  /** `S3_DeleteBucket` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  S3_DeleteBucketAsync(bucket: string): Task;
  /** Deletes many objects with one request. */
  S3_DeleteMultipleObjects(bucket: string, names: StringArray): HttpResponse | null;
  /**
   * `S3_DeleteMultipleObjects` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new
   * `HttpResponse` takes the result.
   */
  S3_DeleteMultipleObjectsAsync(bucket: string, names: StringArray): Task;
  /** Deletes an object. */
  S3_DeleteObject(bucket: string, name: string): boolean;
  /** `S3_DeleteObject` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  S3_DeleteObjectAsync(bucket: string, name: string): Task;
  /** Fetches an object into a `BinData`. */
  S3_DownloadBd(bucket: string, name: string, out: BinData): boolean;
  /** `S3_DownloadBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  S3_DownloadBdAsync(bucket: string, name: string, out: BinData): Task;
  /** The bytes of an object. */
  S3_DownloadBytes(bucket: string, name: string): Bytes;
  /** `S3_DownloadBytes` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  S3_DownloadBytesAsync(bucket: string, name: string): Task;
  /** Fetches an object into a file. One that is there is replaced when all of the object has come. */
  S3_DownloadFile(bucket: string, name: string, path: string): boolean;
  /** `S3_DownloadFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  S3_DownloadFileAsync(bucket: string, name: string, path: string): Task;
  /** The text of an object. */
  S3_DownloadString(bucket: string, name: string, charset: string): string | null;
  /** `S3_DownloadString` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  S3_DownloadStringAsync(bucket: string, name: string, charset: string): Task;
  /** 1 when there is such an object, 0 when there is none, -1 when nobody knows. */
  S3_FileExists(bucket: string, name: string): number;
  /** `S3_FileExists` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  S3_FileExistsAsync(bucket: string, name: string): Task;
  /** A URL with which anybody can fetch the object until it expires, with a signature of version 2. */
  S3_GenerateUrl(bucket: string, path: string, expires: QxDateTime): string | null;
  /** A URL with which anybody can fetch the object for that many seconds, with a signature of version 4. */
  S3_GenerateUrlV4(useHttps: boolean, bucket: string, path: string, numSeconds: number, service: string): string | null;
  /** The objects of a bucket, as XML. Parameters may follow the name: `bucket?prefix=a&max-keys=50`. */
  S3_ListBucketObjects(bucketAndQuery: string): string | null;
  /** `S3_ListBucketObjects` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  S3_ListBucketObjectsAsync(bucketAndQuery: string): Task;
  /** The list of your buckets, as XML. */
  S3_ListBuckets(): string | null;
  /** `S3_ListBuckets` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  S3_ListBucketsAsync(): Task;
  /** Stores the bytes of a `BinData` as an object. */
  S3_UploadBd(bytes: BinData, contentType: string, bucket: string, name: string): boolean;
  /** `S3_UploadBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  S3_UploadBdAsync(bytes: BinData, contentType: string, bucket: string, name: string): Task;
  /** Stores bytes as an object. */
  S3_UploadBytes(bytes: Buffer | ArrayBufferView, contentType: string, bucket: string, name: string): boolean;
  /** `S3_UploadBytes` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  S3_UploadBytesAsync(bytes: Buffer | ArrayBufferView, contentType: string, bucket: string, name: string): Task;
  /** Stores a file as an object. */
  S3_UploadFile(path: string, contentType: string, bucket: string, name: string): boolean;
  /** `S3_UploadFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  S3_UploadFileAsync(path: string, contentType: string, bucket: string, name: string): Task;
  /** Stores a text as an object, in the given charset. */
  S3_UploadString(text: string, charset: string, contentType: string, bucket: string, name: string): boolean;
  /** `S3_UploadString` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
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
  /** `SharePointOnlineAuth` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SharePointOnlineAuthAsync(siteUrl: string, login: string, password: SecureString, extraInfo: object): Task;
  /** Waits that many milliseconds and blocks the script meanwhile. */
  SleepMs(ms: number): void;
  /** Sends a request to a host. `domain` is a host name, not a URL. */
  SynchronousRequest(domain: string, port: number, ssl: boolean, request: HttpRequest): HttpResponse | null;
  /**
   * `SynchronousRequest` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new
   * `HttpResponse` takes the result.
   */
  SynchronousRequestAsync(domain: string, port: number, ssl: boolean, request: HttpRequest): Task;
  /** Decodes a percent-encoded text. */
  UrlDecode(text: string): string | null;
  /** Percent-encodes a text for a URL. */
  UrlEncode(text: string): string | null;
  /**
   * Checks the answer of a time-stamp authority. Gives its status, 0 or 1 for a good one, or a number below 0. With
   * an empty `tsaCert`, anybody may have signed it. Whether it is about your hash is for you to compare.
   */
  VerifyTimestampReply(reply: BinData, tsaCert: Cert): number;
  /** Posts an XML-RPC call and gives the answer. */
  XmlRpc(url: string, xml: string): string | null;
  /** `XmlRpc` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  XmlRpcAsync(url: string, xml: string): Task;
  /** The same as `XmlRpc`, with PUT. */
  XmlRpcPut(url: string, xml: string): string | null;
  /** `XmlRpcPut` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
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
   * The content type of the body, empty at first: then parameters go out as a form, and files make it
   * `multipart/form-data`.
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
  AddBytesForUpload(name: string, fileName: string, bytes: Buffer | ArrayBufferView): boolean;
  /** Adds bytes as a file with a content type to an upload. */
  AddBytesForUpload2(name: string, fileName: string, bytes: Buffer | ArrayBufferView, contentType: string): boolean;
  /** Adds a file to an upload, which needs the verb `POST`. It is read when the request is sent. */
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
  LoadBodyFromBytes(bytes: Buffer | ArrayBufferView): boolean;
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
  readonly Body: Bytes;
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
  /** Takes over the object that a finished task has made. Whether there is one, `TaskSuccess` of the task tells. */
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
 * - UIDs from 2^31 on come as negative numbers: `uid >>> 0` is what the server says.
 * - Criteria are those of IMAP: `FROM ann SINCE 1-Jan-2026`, `OR SUBJECT "two words" TEXT Grüße`.
 * - When the connection is lost, or the server stops half-way, a call for many messages gives those that have come,
 *   and `LastMethodSuccess` is false.
 * - An e-mail knows the mailbox that it was fetched from, in header fields that begin with `qxx-imap-`. Calls that
 *   take it act on that message alone, and fail while another mailbox is selected.
 * - `other.AppendMail('Archive', imap.FetchSingle(uid, true))` copies mail to another account, byte for byte. So
 *   does `AppendMime` with the text of `FetchSingleAsMime`.
 */
export class Imap extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /** What is appended counts as read, as at first. Only an e-mail that was fetched unread stays so. */
  AppendSeen: boolean;
  /** The UID of the message that was appended last, if the server tells it. */
  readonly AppendUid: number;
  /**
   * `LOGIN`, as at first, `PLAIN`, `CRAM-MD5`, `DIGEST-MD5`, `NTLM` or `XOAUTH2`, which takes a token as password;
   * `NONE`: the server wants no login.
   */
  AuthMethod: string;
  /** The user to act for, with `PLAIN`. */
  AuthzId: string;
  /**
   * E-mails come with their attachments, as at first. Else these stay on the server, and `FetchAttachment` gets
   * them one by one.
   */
  AutoDownloadAttachments: boolean;
  /** Mends ports and TLS settings that contradict each other, as at first. The changes stay. */
  AutoFix: boolean;
  /** The address of this machine to connect from, if it has several; empty: any. */
  ClientIpAddress: string;
  /** The host of the connection. */
  readonly ConnectedToHost: string;
  /** Seconds to wait for a connection. For what follows, TLS included, the time-out for reading counts. */
  ConnectTimeout: number;
  /** The Windows domain of the login, for NTLM. */
  Domain: string;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** How to log in to the HTTP proxy: `basic`, `digest`, `ntlm` or `negotiate`. */
  HttpProxyAuthMethod: string;
  /** The Windows domain of the proxy login, for NTLM. */
  HttpProxyDomain: string;
  /** The HTTP proxy to connect through; empty: none. It may have a port, as in `proxy:3128`. */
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
  /**
   * Takes an IPv6 address where a name has both kinds. Once a host could only be reached by IPv4, the process tries
   * that first for all hosts.
   */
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
  /**
   * The versions of TLS to use, such as `TLS 1.1` or `TLS 1.2 or higher`, which is also what an unknown name means;
   * `default`: all.
   */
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
  AddPfxSourceData(pfx: Buffer | ArrayBufferView, password: string): boolean;
  /** Certificates and keys for decrypting, from a PFX file. */
  AddPfxSourceFile(path: string, password: string): boolean;
  /**
   * Puts an e-mail into a mailbox, as it reads here. What its receivers get, encrypted or with its patterns
   * replaced, is put there by `AppendMime`, with the text of `MailMan.RenderToMime`.
   */
  AppendMail(mailbox: string, email: Email): boolean;
  /** `AppendMail` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AppendMailAsync(mailbox: string, email: Email): Task;
  /** Puts a message into a mailbox, from MIME text. */
  AppendMime(mailbox: string, mime: string): boolean;
  /** `AppendMime` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AppendMimeAsync(mailbox: string, mime: string): Task;
  /** Puts a message into a mailbox, with the date of its arrival. */
  AppendMimeWithDateStr(mailbox: string, mime: string, date: string): boolean;
  /** `AppendMimeWithDateStr` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AppendMimeWithDateStrAsync(mailbox: string, mime: string, date: string): Task;
  /** Puts a message into a mailbox, with its flags. */
  AppendMimeWithFlags(mailbox: string, mime: string, seen: boolean, flagged: boolean, answered: boolean, draft: boolean): boolean;
  /** `AppendMimeWithFlags` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AppendMimeWithFlagsAsync(mailbox: string, mime: string, seen: boolean, flagged: boolean, answered: boolean, draft: boolean): Task;
  /** Puts a message from a `StringBuilder` into a mailbox, with its flags. */
  AppendMimeWithFlagsSb(mailbox: string, mime: StringBuilder, seen: boolean, flagged: boolean, answered: boolean, draft: boolean): boolean;
  /** `AppendMimeWithFlagsSb` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AppendMimeWithFlagsSbAsync(mailbox: string, mime: StringBuilder, seen: boolean, flagged: boolean, answered: boolean, draft: boolean): Task;
  /** What the server can do, in its own words. */
  Capability(): string | null;
  /** `Capability` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  CapabilityAsync(): Task;
  /** Whether there is a connection. It sends nothing. */
  CheckConnection(): boolean;
  /**
   * The UIDs of the messages that came since the mailbox was selected, or since the last call. When the server has
   * numbered the mailbox anew, they are those of all messages.
   */
  CheckForNewEmail(): MessageSet | null;
  /**
   * `CheckForNewEmail` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new
   * `MessageSet` takes the result.
   */
  CheckForNewEmailAsync(): Task;
  /** Empties `SessionLog`. */
  ClearSessionLog(): void;
  /** Leaves the selected mailbox. What was marked as deleted is removed. */
  CloseMailbox(mailbox: string): boolean;
  /** `CloseMailbox` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CloseMailboxAsync(mailbox: string): Task;
  /** Connects to a server. Log in next. */
  Connect(host: string): boolean;
  /** `Connect` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ConnectAsync(host: string): Task;
  /** Copies a message to another mailbox. */
  Copy(msgId: number, bUid: boolean, mailbox: string): boolean;
  /** `Copy` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CopyAsync(msgId: number, bUid: boolean, mailbox: string): Task;
  /** Copies messages to another mailbox. */
  CopyMultiple(messages: MessageSet, mailbox: string): boolean;
  /** `CopyMultiple` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CopyMultipleAsync(messages: MessageSet, mailbox: string): Task;
  /** Copies so many messages from a number on to another mailbox. */
  CopySequence(startSeqNum: number, count: number, mailbox: string): boolean;
  /** `CopySequence` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CopySequenceAsync(startSeqNum: number, count: number, mailbox: string): Task;
  /** Makes a mailbox. */
  CreateMailbox(mailbox: string): boolean;
  /** `CreateMailbox` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CreateMailboxAsync(mailbox: string): Task;
  /** Deletes a mailbox with its messages. */
  DeleteMailbox(mailbox: string): boolean;
  /** `DeleteMailbox` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DeleteMailboxAsync(mailbox: string): Task;
  /** Closes the connection. */
  Disconnect(): boolean;
  /** `Disconnect` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DisconnectAsync(): Task;
  /** Selects a mailbox for reading only. */
  ExamineMailbox(mailbox: string): boolean;
  /** `ExamineMailbox` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ExamineMailboxAsync(mailbox: string): Task;
  /** Removes the messages that are marked as deleted. */
  Expunge(): boolean;
  /** `Expunge` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ExpungeAsync(): Task;
  /** Removes the messages that are marked as deleted, and leaves the mailbox. */
  ExpungeAndClose(): boolean;
  /** `ExpungeAndClose` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ExpungeAndCloseAsync(): Task;
  /** Saves an attachment of a fetched e-mail to a file, or under its own name into a folder. */
  FetchAttachment(email: Email, index: number, saveToPath: string): boolean;
  /** `FetchAttachment` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  FetchAttachmentAsync(email: Email, index: number, saveToPath: string): Task;
  /** Fetches an attachment into a `BinData`. */
  FetchAttachmentBd(email: Email, index: number, out: BinData): boolean;
  /** `FetchAttachmentBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  FetchAttachmentBdAsync(email: Email, index: number, out: BinData): Task;
  /** Fetches an attachment. */
  FetchAttachmentBytes(email: Email, index: number): Bytes;
  /** `FetchAttachmentBytes` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  FetchAttachmentBytesAsync(email: Email, index: number): Task;
  /** Fetches the text of an attachment into a `StringBuilder`. */
  FetchAttachmentSb(email: Email, index: number, charset: string, out: StringBuilder): boolean;
  /** `FetchAttachmentSb` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  FetchAttachmentSbAsync(email: Email, index: number, charset: string, out: StringBuilder): Task;
  /** Fetches the text of an attachment. */
  FetchAttachmentString(email: Email, index: number, charset: string): string | null;
  /** `FetchAttachmentString` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  FetchAttachmentStringAsync(email: Email, index: number, charset: string): Task;
  /** Fetches messages. Those that are gone are left out: ask `GetImapUid` which one is which. */
  FetchBundle(messages: MessageSet): EmailBundle | null;
  /**
   * `FetchBundle` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `EmailBundle`
   * takes the result.
   */
  FetchBundleAsync(messages: MessageSet): Task;
  /** Fetches messages as MIME texts. */
  FetchBundleAsMime(messages: MessageSet): StringArray | null;
  /**
   * `FetchBundleAsMime` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new
   * `StringArray` takes the result.
   */
  FetchBundleAsMimeAsync(messages: MessageSet): Task;
  /** Fetches so many messages from a number on, and tells which failed and which came. */
  FetchChunk(startSeqNum: number, count: number, failed: MessageSet, fetched: MessageSet): EmailBundle | null;
  /**
   * `FetchChunk` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `EmailBundle`
   * takes the result.
   */
  FetchChunkAsync(startSeqNum: number, count: number, failed: MessageSet, fetched: MessageSet): Task;
  /** The flags of a message, such as `\Seen \Answered`. */
  FetchFlags(msgId: number, bUid: boolean): string | null;
  /** `FetchFlags` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  FetchFlagsAsync(msgId: number, bUid: boolean): Task;
  /** Fetches the headers of messages. */
  FetchHeaders(messages: MessageSet): EmailBundle | null;
  /**
   * `FetchHeaders` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `EmailBundle`
   * takes the result.
   */
  FetchHeadersAsync(messages: MessageSet): Task;
  /** Fetches so many messages from a number on. */
  FetchSequence(startSeqNum: number, count: number): EmailBundle | null;
  /**
   * `FetchSequence` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `EmailBundle`
   * takes the result.
   */
  FetchSequenceAsync(startSeqNum: number, count: number): Task;
  /** Fetches so many messages from a number on, as MIME texts. */
  FetchSequenceAsMime(startSeqNum: number, count: number): StringArray | null;
  /**
   * `FetchSequenceAsMime` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new
   * `StringArray` takes the result.
   */
  FetchSequenceAsMimeAsync(startSeqNum: number, count: number): Task;
  /** Fetches the headers of so many messages from a number on. */
  FetchSequenceHeaders(startSeqNum: number, count: number): EmailBundle | null;
  /**
   * `FetchSequenceHeaders` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new
   * `EmailBundle` takes the result.
   */
  FetchSequenceHeadersAsync(startSeqNum: number, count: number): Task;
  /** Fetches a message. */
  FetchSingle(msgId: number, bUid: boolean): Email | null;
  /**
   * `FetchSingle` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `Email` takes
   * the result.
   */
  FetchSingleAsync(msgId: number, bUid: boolean): Task;
  /** Fetches a message as MIME text. */
  FetchSingleAsMime(msgId: number, bUid: boolean): string | null;
  /** `FetchSingleAsMime` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  FetchSingleAsMimeAsync(msgId: number, bUid: boolean): Task;
  /** Fetches a message into a `StringBuilder`, as MIME. */
  FetchSingleAsMimeSb(msgId: number, bUid: boolean, out: StringBuilder): boolean;
  /** `FetchSingleAsMimeSb` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  FetchSingleAsMimeSbAsync(msgId: number, bUid: boolean, out: StringBuilder): Task;
  /** Fetches a message into a `BinData`, as MIME. */
  FetchSingleBd(msgId: number, bUid: boolean, out: BinData): boolean;
  /** `FetchSingleBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  FetchSingleBdAsync(msgId: number, bUid: boolean, out: BinData): Task;
  /** Fetches the header of a message. */
  FetchSingleHeader(msgId: number, bUid: boolean): Email | null;
  /**
   * `FetchSingleHeader` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `Email`
   * takes the result.
   */
  FetchSingleHeaderAsync(msgId: number, bUid: boolean): Task;
  /** Fetches the header of a message as text. */
  FetchSingleHeaderAsMime(msgId: number, bUid: boolean): string | null;
  /**
   * `FetchSingleHeaderAsMime` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the
   * result.
   */
  FetchSingleHeaderAsMimeAsync(msgId: number, bUid: boolean): Task;
  /** The UIDs of all messages in the selected mailbox. */
  GetAllUids(): MessageSet | null;
  /**
   * `GetAllUids` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `MessageSet`
   * takes the result.
   */
  GetAllUidsAsync(): Task;
  /** The file name of an attachment, also of one that was not fetched. */
  GetMailAttachFilename(email: Email, index: number): string | null;
  /** The size of an attachment. One that was not fetched counts as it is sent: in base64, a third larger. */
  GetMailAttachSize(email: Email, index: number): number;
  /** The number of messages and the like of a mailbox, as XML, without selecting it. */
  GetMailboxStatus(mailbox: string): string | null;
  /** `GetMailboxStatus` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetMailboxStatusAsync(mailbox: string): Task;
  /** 1 when a fetched e-mail had the flag, such as `Seen`, else 0. */
  GetMailFlag(email: Email, flag: string): number;
  /** The number of attachments, also of those that were not fetched. */
  GetMailNumAttach(email: Email): number;
  /** The size of the whole e-mail in bytes. */
  GetMailSize(email: Email): number;
  /** The limits of a quota root and what is used, as JSON. */
  GetQuota(quotaRoot: string): string | null;
  /** `GetQuota` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetQuotaAsync(quotaRoot: string): Task;
  /** The quota roots of a mailbox with their limits, as JSON. */
  GetQuotaRoot(mailbox: string): string | null;
  /** `GetQuotaRoot` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetQuotaRootAsync(mailbox: string): Task;
  /** The certificate of the server. */
  GetSslServerCert(): Cert | null;
  /** Whether a word such as `IDLE` stands in the answer of `Capability`. */
  HasCapability(name: string, capabilityResponse: string): boolean;
  /** What the server has told since the last call, as XML. It waits so many milliseconds for something. */
  IdleCheck(timeoutMs: number): string | null;
  /** `IdleCheck` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  IdleCheckAsync(timeoutMs: number): Task;
  /** Ends what `IdleStart` has begun, and an `IdleCheck` that waits in a task. */
  IdleDone(): boolean;
  /** `IdleDone` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  IdleDoneAsync(): Task;
  /** Asks the server to tell what happens in the mailbox: see `IdleCheck`. */
  IdleStart(): boolean;
  /** `IdleStart` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  IdleStartAsync(): Task;
  /** Whether there is a connection. */
  IsConnected(): boolean;
  /** Whether the session is logged in. */
  IsLoggedIn(): boolean;
  /** The mailboxes that fit a pattern, such as `*`, below a reference, which is mostly empty. */
  ListMailboxes(reference: string, pattern: string): Mailboxes | null;
  /**
   * `ListMailboxes` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `Mailboxes`
   * takes the result.
   */
  ListMailboxesAsync(reference: string, pattern: string): Task;
  /** The same as `ListMailboxes`, with only those that the user has subscribed to. */
  ListSubscribed(reference: string, pattern: string): Mailboxes | null;
  /**
   * `ListSubscribed` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `Mailboxes`
   * takes the result.
   */
  ListSubscribedAsync(reference: string, pattern: string): Task;
  /** Logs in. */
  Login(login: string, password: string): boolean;
  /** `Login` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  LoginAsync(login: string, password: string): Task;
  /** Logs in with `SecureString` objects. */
  LoginSecure(login: SecureString, password: SecureString): boolean;
  /** `LoginSecure` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  LoginSecureAsync(login: SecureString, password: SecureString): Task;
  /** Ends the session. */
  Logout(): boolean;
  /** `Logout` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  LogoutAsync(): Task;
  /** Moves messages to another mailbox. */
  MoveMessages(messages: MessageSet, mailbox: string): boolean;
  /** `MoveMessages` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  MoveMessagesAsync(messages: MessageSet, mailbox: string): Task;
  /** Tells the server that the session goes on. */
  Noop(): boolean;
  /** `Noop` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  NoopAsync(): Task;
  /** Fetches the flags of an e-mail again. */
  RefetchMailFlags(email: Email): boolean;
  /** `RefetchMailFlags` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  RefetchMailFlagsAsync(email: Email): Task;
  /** Renames a mailbox. */
  RenameMailbox(from: string, to: string): boolean;
  /** `RenameMailbox` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  RenameMailboxAsync(from: string, to: string): Task;
  /** The messages that fit criteria such as `FROM ann SINCE 1-Jan-2026`, or `ALL`. */
  Search(criteria: string, bUid: boolean): MessageSet | null;
  /**
   * `Search` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `MessageSet` takes
   * the result.
   */
  SearchAsync(criteria: string, bUid: boolean): Task;
  /** Selects a mailbox such as `Inbox`. Fetched messages then count as read, unless `PeekMode` is on. */
  SelectMailbox(mailbox: string): boolean;
  /** `SelectMailbox` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SelectMailboxAsync(mailbox: string): Task;
  /** Sends a command and gives the answer, also when the server refuses. */
  SendRawCommand(command: string): string | null;
  /** `SendRawCommand` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  SendRawCommandAsync(command: string): Task;
  /** The same as `SendRawCommand`, with the answer as bytes. */
  SendRawCommandB(command: string): Bytes;
  /** `SendRawCommandB` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  SendRawCommandBAsync(command: string): Task;
  /** The same as `SendRawCommandB`, with the command as bytes, too. */
  SendRawCommandC(command: Buffer | ArrayBufferView): Bytes;
  /** `SendRawCommandC` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  SendRawCommandCAsync(command: Buffer | ArrayBufferView): Task;
  /** The certificate with its key for decrypting. */
  SetDecryptCert(cert: Cert): boolean;
  /** A certificate and its key for decrypting. */
  SetDecryptCert2(cert: Cert, key: PrivateKey): boolean;
  /** Sets a flag of a message, such as `Seen` or `Deleted`; with the value 0, removes it. */
  SetFlag(msgId: number, bUid: boolean, flag: string, value: number): boolean;
  /** `SetFlag` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SetFlagAsync(msgId: number, bUid: boolean, flag: string, value: number): Task;
  /** Sets a flag of several messages; with the value 0, removes it. */
  SetFlags(messages: MessageSet, flag: string, value: number): boolean;
  /** `SetFlags` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SetFlagsAsync(messages: MessageSet, flag: string, value: number): Task;
  /** Sets a flag of a fetched e-mail; with the value 0, removes it. */
  SetMailFlag(email: Email, flag: string, value: number): boolean;
  /** `SetMailFlag` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SetMailFlagAsync(email: Email, flag: string, value: number): Task;
  /** Sets the limit of a quota root for a resource such as `STORAGE`. */
  SetQuota(quotaRoot: string, resource: string, limit: number): boolean;
  /** `SetQuota` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SetQuotaAsync(quotaRoot: string, resource: string, limit: number): Task;
  /** The certificate, with its private key, that a server gets to see when it asks for one. A failure leaves none. */
  SetSslClientCert(cert: Cert): boolean;
  /** The client certificate with its private key from PEM, as a text or a path. */
  SetSslClientCertPem(pemOrPath: string, password: string): boolean;
  /** The client certificate with its private key from a PFX file. */
  SetSslClientCertPfx(path: string, password: string): boolean;
  /** The same as `Search`, sorted by criteria such as `DATE` or `REVERSE SIZE`. */
  Sort(sortCriteria: string, charset: string, searchCriteria: string, bUid: boolean): MessageSet | null;
  /**
   * `Sort` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `MessageSet` takes the
   * result.
   */
  SortAsync(sortCriteria: string, charset: string, searchCriteria: string, bUid: boolean): Task;
  /** Logs in to the SSH server of the tunnel with a key. */
  SshAuthenticatePk(login: string, key: SshKey): boolean;
  /** `SshAuthenticatePk` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SshAuthenticatePkAsync(login: string, key: SshKey): Task;
  /** Logs in to the SSH server of the tunnel with a password. */
  SshAuthenticatePw(login: string, password: string): boolean;
  /** `SshAuthenticatePw` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SshAuthenticatePwAsync(login: string, password: string): Task;
  /** Closes the connection to the SSH server. */
  SshCloseTunnel(): boolean;
  /** `SshCloseTunnel` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SshCloseTunnelAsync(): Task;
  /** Connects to an SSH server, through which later connections go. Log in next. */
  SshOpenTunnel(host: string, port: number): boolean;
  /** `SshOpenTunnel` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SshOpenTunnelAsync(host: string, port: number): Task;
  /**
   * Sets several flags of a message, such as `\Seen \Flagged`; with the value 0, removes them. Here the backslashes
   * count: `Seen` is another flag.
   */
  StoreFlags(msgId: number, bUid: boolean, flags: string, value: number): boolean;
  /** `StoreFlags` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  StoreFlagsAsync(msgId: number, bUid: boolean, flags: string, value: number): Task;
  /** Subscribes to a mailbox. */
  Subscribe(mailbox: string): boolean;
  /** `Subscribe` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SubscribeAsync(mailbox: string): Task;
  /** The conversations among the messages that fit the criteria, by `REFERENCES` or `ORDEREDSUBJECT`. */
  ThreadCmd(algorithm: string, charset: string, searchCriteria: string, bUid: boolean): JsonObject | null;
  /** `ThreadCmd` as a task, which only `Run` starts, not `await`. Its result can't be had: call `ThreadCmd` itself. */
  ThreadCmdAsync(algorithm: string, charset: string, searchCriteria: string, bUid: boolean): Task;
  /** Ends the subscription to a mailbox. */
  Unsubscribe(mailbox: string): boolean;
  /** `Unsubscribe` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  UnsubscribeAsync(mailbox: string): Task;
  /** Uses the certificates and keys of a vault. */
  UseCertVault(vault: XmlCertVault): boolean;
  /** Connects through an `Ssh` object that is connected and logged in. */
  UseSsh(ssh: Ssh): boolean;
  /** Connects through the SSH tunnel of a `Socket`. */
  UseSshTunnel(socket: Socket): boolean;
}

/**
 * A key store of Java (JKS): private keys with their certificates, trusted certificates, secret keys, each under an
 * alias. Since Java 9 keytool writes PKCS#12, which `Pfx` reads. Of entries that share an alias, Java sees only
 * one.
 */
export class JavaKeyStore extends LoggingObject {
  /** The number of private keys. */
  readonly NumPrivateKeys: number;
  /** The number of secret keys. */
  readonly NumSecretKeys: number;
  /** The number of trusted certificates. */
  readonly NumTrustedCerts: number;
  /** Adds a private key only when all of its issuers are known, as at first. */
  RequireCompleteChain: boolean;
  /** Checks the password of a file when it is loaded, as at first. */
  VerifyKeyedDigest: boolean;
  /** Adds the keys and certificates of a PFX file. */
  AddPfx(pfx: Pfx, alias: string, password: string): boolean;
  /** Adds a certificate with its private key, under a password of its own, or renews what has this alias. */
  AddPrivateKey(cert: Cert, alias: string, password: string): boolean;
  /** Adds a secret key, from encoded text, or renews the one with this alias. */
  AddSecretKey(keyText: string, encoding: string, algorithm: string, alias: string, password: string): boolean;
  /** Adds a trusted certificate. */
  AddTrustedCert(cert: Cert, alias: string): boolean;
  /** Changes the password of a private key. */
  ChangePassword(index: number, oldPassword: string, newPassword: string): boolean;
  /** The certificates under an alias. */
  FindCertChain(alias: string, caseSensitive: boolean): CertChain | null;
  /** The private key under an alias. */
  FindPrivateKey(password: string, alias: string, caseSensitive: boolean): PrivateKey | null;
  /** The trusted certificate under an alias. */
  FindTrustedCert(alias: string, caseSensitive: boolean): Cert | null;
  /** The certificates of a private key by its index. */
  GetCertChain(index: number): CertChain | null;
  /** A private key by its index. */
  GetPrivateKey(password: string, index: number): PrivateKey | null;
  /** The alias of a private key by its index. */
  GetPrivateKeyAlias(index: number): string | null;
  /** A secret key by its index, as encoded text. */
  GetSecretKey(password: string, index: number, encoding: string): string | null;
  /** The alias of a secret key by its index. */
  GetSecretKeyAlias(index: number): string | null;
  /** A trusted certificate by its index. */
  GetTrustedCert(index: number): Cert | null;
  /** The alias of a trusted certificate by its index. */
  GetTrustedCertAlias(index: number): string | null;
  /** Loads a key store from a `BinData`. */
  LoadBd(password: string, bytes: BinData): boolean;
  /** Loads a key store from bytes. */
  LoadBinary(password: string, bytes: Buffer | ArrayBufferView): boolean;
  /** Loads a key store from encoded text. */
  LoadEncoded(password: string, text: string, encoding: string): boolean;
  /** Loads a key store from a file. */
  LoadFile(password: string, path: string): boolean;
  /** Loads the keys of a JSON key set, and protects them by a password. */
  LoadJwkSet(password: string, jwkSet: JsonObject): boolean;
  /** Removes a trusted certificate (type 1) or a private key (type 2) by its index. */
  RemoveEntry(entryType: number, index: number): boolean;
  /** Changes the alias of a trusted certificate (type 1) or a private key (type 2). */
  SetAlias(entryType: number, index: number, alias: string): boolean;
  /** The key store as bytes. */
  ToBinary(password: string): Bytes;
  /** The key store as encoded text. */
  ToEncodedString(password: string, encoding: string): string | null;
  /** Writes the key store to a file. */
  ToFile(password: string, path: string): boolean;
  /** Appends the keys that the password opens to a `StringBuilder`, as a JSON key set. */
  ToJwkSet(password: string, out: StringBuilder): boolean;
  /** The keys that the password opens, with their certificates, as `Pem`. */
  ToPem(password: string): Pem | null;
  /** The private keys with their certificates, as `Pfx`. The password has to open all of them. */
  ToPfx(password: string): Pfx | null;
  /** Looks for issuers in a vault. */
  UseCertVault(vault: XmlCertVault): boolean;
}

/** A JSON array. Objects and arrays that it gives are parts of the same document: changes are seen by all. */
export class JsonArray extends LoggingObject {
  /** Writes JSON on one line, as at first. */
  EmitCompact: boolean;
  /** Line ends are CR LF, as at first, or LF. */
  EmitCrlf: boolean;
  /** The number of members or elements. */
  readonly Size: number;
  /** Adds an empty array before the index, or at the end. */
  AddArrayAt(index: number): boolean;
  /** Adds true or false before the index, or at the end. */
  AddBoolAt(index: number, value: boolean): boolean;
  /** Adds a whole number before the index, or at the end. */
  AddIntAt(index: number, value: number): boolean;
  /** Adds null before the index, or at the end. */
  AddNullAt(index: number): boolean;
  /** Adds a number that is given as text, unchecked. */
  AddNumberAt(index: number, number: string): boolean;
  /** Adds an empty object before the index, or at the end. */
  AddObjectAt(index: number): boolean;
  /** Adds a text before the index, or at the end. */
  AddStringAt(index: number, value: string): boolean;
  /** The array with this index. */
  ArrayAt(index: number): JsonArray | null;
  /** The value by its index, as true or false. */
  BoolAt(index: number): boolean;
  /** Removes all elements. */
  Clear(): void;
  /** Reads the date with this index. */
  DateAt(index: number, out: QxDateTime): boolean;
  /** Removes an element. */
  DeleteAt(index: number): boolean;
  /** Reads the date with this index, in local time or UTC. */
  DtAt(index: number, local: boolean, out: DtObj): boolean;
  /** The array as JSON. */
  Emit(): string | null;
  /** Appends the array to a `StringBuilder`, as JSON. */
  EmitSb(out: StringBuilder): boolean;
  /**
   * The index of the first object whose member of this name fits a pattern, in which `*` stands for any characters;
   * -1: none.
   */
  FindObject(name: string, pattern: string, caseSensitive: boolean): number;
  /** The index of the first text that fits a pattern, in which `*` stands for any characters; -1: none. */
  FindString(pattern: string, caseSensitive: boolean): number;
  /** The whole part of the number with this index, up to 2^53; 0 when there is none. */
  IntAt(index: number): number;
  /** Whether the value with this index is null. */
  IsNullAt(index: number): boolean;
  /** Reads a JSON array. A short text such as `a.json` names a file. */
  Load(json: string): boolean;
  /** Reads the JSON array in a `StringBuilder`. */
  LoadSb(json: StringBuilder): boolean;
  /** The object with this index. */
  ObjectAt(index: number): JsonObject | null;
  /** Sets the value with this index to true or false. */
  SetBoolAt(index: number, value: boolean): boolean;
  /** Sets the value with this index to a whole number. */
  SetIntAt(index: number, value: number): boolean;
  /** Sets the value with this index to null. */
  SetNullAt(index: number): boolean;
  /** Sets the value with this index to a number that is given as text, unchecked. */
  SetNumberAt(index: number, number: string): boolean;
  /** Sets the value with this index to a text. */
  SetStringAt(index: number, value: string): boolean;
  /** The value by its index, as text. An object or array is given as JSON. */
  StringAt(index: number): string | null;
  /** Swaps two of them. */
  Swap(index1: number, index2: number): boolean;
  /** What has this index: 1 text, 2 number, 3 object, 4 array, 5 true or false, 6 null, -1 nothing. */
  TypeAt(index: number): number;
}

/**
 * A JSON object. Paths lead to what lies deeper: `a.b[0].c`. Objects and arrays that it gives are parts of the same
 * document: changes are seen by all.
 */
export class JsonObject extends LoggingObject {
  /** What stands between the names of a path, `.` at first. */
  DelimiterChar: string;
  /** Writes JSON on one line, as at first. */
  EmitCompact: boolean;
  /** Line ends are CR LF, as at first, or LF. */
  EmitCrLf: boolean;
  /** The number that `[i]` in a path stands for. */
  I: number;
  /** The number that `[j]` in a path stands for. */
  J: number;
  /** The number that `[k]` in a path stands for. */
  K: number;
  /** Is put before each path. */
  PathPrefix: string;
  /** The number of members or elements. */
  readonly Size: number;
  /** Adds an empty array before the index, or at the end. */
  AddArrayAt(index: number, name: string): boolean;
  /** Adds true or false before the index, or at the end. */
  AddBoolAt(index: number, name: string, value: boolean): boolean;
  /** Adds a whole number before the index, or at the end. */
  AddIntAt(index: number, name: string, value: number): boolean;
  /** Adds null before the index, or at the end. */
  AddNullAt(index: number, name: string): boolean;
  /** Adds a number that is given as text, unchecked. */
  AddNumberAt(index: number, name: string, number: string): boolean;
  /** Adds an empty object before the index, or at the end. */
  AddObjectAt(index: number, name: string): boolean;
  /** Adds a text before the index, or at the end. */
  AddStringAt(index: number, name: string, value: string): boolean;
  /** Appends an empty array and gives it. */
  AppendArray(name: string): JsonArray | null;
  /** Appends true or false. */
  AppendBool(name: string, value: boolean): boolean;
  /** Appends a whole number. */
  AppendInt(name: string, value: number): boolean;
  /** Appends an empty object and gives it. */
  AppendObject(name: string): JsonObject | null;
  /** Appends a text. */
  AppendString(name: string, value: string): boolean;
  /** Appends an array of texts. */
  AppendStringArray(name: string, values: StringTable): boolean;
  /** The array with this index. */
  ArrayAt(index: number): JsonArray | null;
  /** The array at a path. */
  ArrayOf(path: string): JsonArray | null;
  /** The value by its index, as true or false. */
  BoolAt(index: number): boolean;
  /** The value at a path, as true or false. */
  BoolOf(path: string): boolean;
  /** Decodes the text at a path, such as `base64`, and appends the bytes to a `BinData`. */
  BytesOf(path: string, encoding: string, out: BinData): boolean;
  /** Removes all members. */
  Clear(): void;
  /** A copy in a document of its own. */
  Clone(): JsonObject | null;
  /** Reads the date at a path. */
  DateOf(path: string, out: QxDateTime): boolean;
  /** Removes a member by its name. */
  Delete(name: string): boolean;
  /** Removes a member by its index. */
  DeleteAt(index: number): boolean;
  /** Reads the date at a path, in local time or UTC. */
  DtOf(path: string, local: boolean, out: DtObj): boolean;
  /** The object as JSON. */
  Emit(): string | null;
  /** Appends the object to a `BinData`, as JSON. */
  EmitBd(out: BinData): boolean;
  /** Appends the object to a `StringBuilder`, as JSON. */
  EmitSb(out: StringBuilder): boolean;
  /**
   * The object as JSON, with `{$name}` in its texts replaced by values of the table. `omitEmpty` leaves out what is
   * empty.
   */
  EmitWithSubs(subs: Hashtable, omitEmpty: boolean): string | null;
  /** The first object, here or deeper, that has a member of this name. */
  FindObjectWithMember(name: string): JsonObject | null;
  /** The first object in an array whose value at `relPath` fits a pattern, in which `*` stands for any characters. */
  FindRecord(arrayPath: string, relPath: string, pattern: string, caseSensitive: boolean): JsonObject | null;
  /** The same as `FindRecord`, but gives the text at `resultPath` in that object. */
  FindRecordString(arrayPath: string, relPath: string, pattern: string, caseSensitive: boolean, resultPath: string): string | null;
  /** Applies an event of a Firebase stream, such as `put` or `patch`. */
  FirebaseApplyEvent(name: string, data: string): boolean;
  /** Changes members at a path with a slash between names, as Firebase does. */
  FirebasePatch(path: string, data: string): boolean;
  /** Sets the value at a path with a slash between names, as Firebase does. */
  FirebasePut(path: string, value: string): boolean;
  /** The outermost object of the document. */
  GetDocRoot(): JsonObject | null;
  /** Whether there is something at a path. */
  HasMember(path: string): boolean;
  /** The index of a member by its name; -1 when there is none. */
  IndexOf(name: string): number;
  /** The whole part of the number with this index, up to 2^53; 0 when there is none. */
  IntAt(index: number): number;
  /** The whole part of the number at a path, up to 2^53; 0 when there is none. */
  IntOf(path: string): number;
  /** Whether the value with this index is null. */
  IsNullAt(index: number): boolean;
  /** Whether the value at a path is null. */
  IsNullOf(path: string): boolean;
  /**
   * What is at a path: 1 text, 2 number, 4 array, 5 true or false, 6 null; -1: an object, or nothing. `HasMember`
   * tells whether there is something.
   */
  JsonTypeOf(path: string): number;
  /**
   * Reads JSON. A short text such as `a.json` names a file. Of a text that broke off, what came is read, and the
   * result is false.
   */
  Load(json: string): boolean;
  /** Reads the JSON in a `BinData`, which never names a file. */
  LoadBd(json: BinData): boolean;
  /** Reads JSON from a file. */
  LoadFile(path: string): boolean;
  /** Begins with an object that `Predefine` has stored. */
  LoadPredefined(name: string): boolean;
  /** Reads the JSON in a `StringBuilder`. */
  LoadSb(json: StringBuilder): boolean;
  /** The name of a member by its index. */
  NameAt(index: number): string | null;
  /** The object with this index; a negative one: the last. */
  ObjectAt(index: number): JsonObject | null;
  /** The object at a path. */
  ObjectOf(path: string): JsonObject | null;
  /** Stores the object under a name, for `LoadPredefined` anywhere in this process. */
  Predefine(name: string): boolean;
  /** Renames a member. */
  Rename(oldName: string, newName: string): boolean;
  /** Renames a member by its index. */
  RenameAt(index: number, name: string): boolean;
  /** Sets the value with this index to true or false. */
  SetBoolAt(index: number, value: boolean): boolean;
  /** The same as `UpdateBool`. */
  SetBoolOf(path: string, value: boolean): boolean;
  /** Sets the value with this index to a whole number. */
  SetIntAt(index: number, value: number): boolean;
  /** The same as `UpdateInt`. */
  SetIntOf(path: string, value: number): boolean;
  /** Sets the value with this index to null. */
  SetNullAt(index: number): boolean;
  /** The same as `UpdateNull`. */
  SetNullOf(path: string): boolean;
  /** Sets the value with this index to a number that is given as text, unchecked. */
  SetNumberAt(index: number, number: string): boolean;
  /** The same as `UpdateNumber`. */
  SetNumberOf(path: string, number: string): boolean;
  /** Sets the value with this index to a text. */
  SetStringAt(index: number, value: string): boolean;
  /** The same as `UpdateString`. */
  SetStringOf(path: string, value: string): boolean;
  /** The number of elements of the array at a path; -1 when there is none. */
  SizeOfArray(path: string): number;
  /** The value by its index, as text. An object or array is given as JSON. */
  StringAt(index: number): string | null;
  /** The value at a path, as text. An array is given as JSON. */
  StringOf(path: string): string | null;
  /** Appends the value at a path to a `StringBuilder`. */
  StringOfSb(path: string, out: StringBuilder): boolean;
  /** Swaps two of them. */
  Swap(index1: number, index2: number): boolean;
  /** What has this index: 1 text, 2 number, 3 object, 4 array, 5 true or false, 6 null, -1 nothing. */
  TypeAt(index: number): number;
  /** Sets the value at a path to the bytes of a `BinData`, as encoded text. */
  UpdateBd(path: string, encoding: string, value: BinData): boolean;
  /** Sets the value at a path to true or false, and makes what is missing on the way. */
  UpdateBool(path: string, value: boolean): boolean;
  /** Sets the value at a path to a whole number, and makes what is missing on the way. */
  UpdateInt(path: string, value: number): boolean;
  /** Puts an empty array at a path, in place of one that is there. */
  UpdateNewArray(path: string): boolean;
  /** Puts an empty object at a path. One that is there stays as it is. */
  UpdateNewObject(path: string): boolean;
  /** Sets the value at a path to null, and makes what is missing on the way. */
  UpdateNull(path: string): boolean;
  /** Sets the value at a path to a number that is given as text, unchecked. */
  UpdateNumber(path: string, number: string): boolean;
  /** Sets the value at a path to the text of a `StringBuilder`. */
  UpdateSb(path: string, value: StringBuilder): boolean;
  /** Sets the value at a path to a text, and makes what is missing on the way. */
  UpdateString(path: string, value: string): boolean;
  /** Writes the object to a file, as JSON. */
  WriteFile(path: string): boolean;
}

/**
 * Encrypted JSON tokens, for one recipient or several. The headers say how: `enc` for the content, `alg` for its
 * key.
 * - Recipients have an RSA key, a secret key or a password. There is no `ECDH-ES`.
 * - The header parameters `iv` and `p2s` are yours to make, new ones for each object.
 * - Headers and keys stay for the next token, which the same recipients can read. For others take a new object.
 * - That a token opens doesn't tell who has made it: anybody can encrypt for a public key.
 * - Of several recipients only the first can read what you encrypt, unless each has a header: see
 *   `SetRecipientHeader`.
 */
export class Jwe extends LoggingObject {
  /** The number of recipients. */
  readonly NumRecipients: number;
  /** Writes the short form with dots, if there is one recipient, as at first. */
  PreferCompact: boolean;
  /** Writes the shorter JSON form, if there is one recipient, as at first. */
  PreferFlattened: boolean;
  /** Decrypts the content for a recipient, as text in the given charset. */
  Decrypt(index: number, charset: string): string | null;
  /** Decrypts the content for a recipient and appends it to a `BinData`. */
  DecryptBd(index: number, out: BinData): boolean;
  /** Decrypts the content for a recipient and appends it to a `StringBuilder`. */
  DecryptSb(index: number, charset: string, out: StringBuilder): boolean;
  /** Encrypts a text in the given charset and gives the token. */
  Encrypt(content: string, charset: string): string | null;
  /** Encrypts a `BinData` and appends the token to a `StringBuilder`. */
  EncryptBd(content: BinData, out: StringBuilder): boolean;
  /** Encrypts a `StringBuilder` and appends the token to another one. */
  EncryptSb(content: StringBuilder, charset: string, out: StringBuilder): boolean;
  /** The index of the recipient whose header has this value; -1: none. */
  FindRecipient(name: string, value: string, caseSensitive: boolean): number;
  /** Reads a token, to decrypt it. */
  LoadJwe(text: string): boolean;
  /** Reads a token in a `StringBuilder`. */
  LoadJweSb(text: StringBuilder): boolean;
  /** A text that is protected along with the content, but not encrypted. The short form has none. */
  SetAad(text: string, charset: string): boolean;
  /** Bytes that are protected along with the content, but not encrypted. */
  SetAadBd(bytes: BinData): boolean;
  /** The password of a recipient, for `PBES2` algorithms. */
  SetPassword(index: number, password: string): boolean;
  /** The private key of a recipient, for decrypting. */
  SetPrivateKey(index: number, key: PrivateKey): boolean;
  /** The header that is protected along with the content. */
  SetProtectedHeader(header: JsonObject): boolean;
  /** The public key of a recipient, for encrypting. */
  SetPublicKey(index: number, key: PublicKey): boolean;
  /** The header for one recipient. */
  SetRecipientHeader(index: number, header: JsonObject): boolean;
  /** The header that anybody can change. */
  SetUnprotectedHeader(header: JsonObject): boolean;
  /** The key of a recipient, from encoded text, for `A128KW` and its like; for `dir` it encrypts the content itself. */
  SetWrappingKey(index: number, key: string, encoding: string): boolean;
}

/**
 * Signed JSON tokens, with one signature or several. To check what you have made, load it first.
 * - Headers and keys stay for the next token. If others sign it, take a new object.
 * - The first key that you set for a signature after a check replaces all that checked it before, also a secret.
 */
export class Jws extends LoggingObject {
  /** The number of signatures. */
  readonly NumSignatures: number;
  /** Writes the short form with dots, if there is one signature, as at first. */
  PreferCompact: boolean;
  /** Writes the shorter JSON form, if there is one signature, as at first. */
  PreferFlattened: boolean;
  /** Signs the payload and gives the token. */
  CreateJws(): string | null;
  /** Signs the payload and appends the token to a `StringBuilder`, always in the full JSON form. */
  CreateJwsSb(out: StringBuilder): boolean;
  /** What was signed, as text in the given charset. Call `Validate` first. */
  GetPayload(charset: string): string | null;
  /** Appends what was signed to a `BinData`. */
  GetPayloadBd(out: BinData): boolean;
  /** Appends what was signed to a `StringBuilder`. */
  GetPayloadSb(charset: string, out: StringBuilder): boolean;
  /** The signed header of a signature. */
  GetProtectedHeader(index: number): JsonObject | null;
  /** The header of a signature that anybody can change. */
  GetUnprotectedHeader(index: number): JsonObject | null;
  /** Reads a token, to check it. */
  LoadJws(text: string): boolean;
  /** Reads a token in a `StringBuilder`. */
  LoadJwsSb(text: StringBuilder): boolean;
  /** The secret of a signature such as `HS256`, from encoded text. */
  SetMacKey(index: number, key: string, encoding: string): boolean;
  /** The secret of a signature such as `HS256`, from a `BinData`. */
  SetMacKeyBd(index: number, key: BinData): boolean;
  /** The text to sign, in the given charset. */
  SetPayload(text: string, charset: string, includeBom: boolean): boolean;
  /** The bytes to sign. */
  SetPayloadBd(bytes: BinData): boolean;
  /** The text of a `StringBuilder` to sign. */
  SetPayloadSb(text: StringBuilder, charset: string, includeBom: boolean): boolean;
  /** The key that makes a signature. */
  SetPrivateKey(index: number, key: PrivateKey): boolean;
  /** The signed header of a signature, with its `alg`. */
  SetProtectedHeader(index: number, header: JsonObject): boolean;
  /** The key that checks a signature. */
  SetPublicKey(index: number, key: PublicKey): boolean;
  /** The header of a signature that anybody can change. */
  SetUnprotectedHeader(index: number, header: JsonObject): boolean;
  /** 1 when the signature is valid, 0 when not, -1 when it can't be checked. */
  Validate(index: number): number;
}

/**
 * Login tokens (JWT). Whoever trusts a token asks `VerifyJwt` and `IsTimeValid`, and compares `iss` and `aud`. For
 * `PS256` and its like take `Jws`.
 */
export class Jwt extends LoggingObject {
  /** Takes the white space out of header and claims, as at first. */
  AutoCompact: boolean;
  /** A token signed with a secret. The header is JSON, or only an algorithm such as `HS256`; the claims are JSON. */
  CreateJwt(header: string, claims: string, password: string): string | null;
  /**
   * A token signed with a private key. The header is JSON, or only an algorithm such as `RS256`; the claims are
   * JSON.
   */
  CreateJwtPk(header: string, claims: string, key: PrivateKey): string | null;
  /** The time so many seconds from now, for claims such as `exp`. */
  GenNumericDate(offsetSeconds: number): number;
  /** The header as JSON. Nothing is checked. */
  GetHeader(token: string): string | null;
  /** The claims as JSON. Nothing is checked. */
  GetPayload(token: string): string | null;
  /** Whether the token is valid now, by `nbf` and `exp`. `leewaySeconds` allows for clocks that differ. */
  IsTimeValid(token: string, leewaySeconds: number): boolean;
  /** Whether the signature fits the secret. It doesn't look at the times. */
  VerifyJwt(token: string, password: string): boolean;
  /** Whether the signature fits the public key. It doesn't look at the times. */
  VerifyJwtPk(token: string, key: PublicKey): boolean;
}

/** Writes a log of your own, in the form of `LastErrorText`. */
export class Log extends LoggingObject {
  /** Begins a new log. */
  Clear(initialTag: string): void;
  /** What follows belongs to a part with this name. */
  EnterContext(tag: string): void;
  /** Ends the part. */
  LeaveContext(): void;
  /** Writes a name and a text. */
  LogData(tag: string, message: string): void;
  /** Writes a name and bytes in base64. */
  LogDataBase64(tag: string, data: Buffer | ArrayBufferView): void;
  /** Writes a name and bytes in hex. */
  LogDataHex(tag: string, data: Buffer | ArrayBufferView): void;
  /** Writes a name and at most so many bytes of a text in UTF-8. */
  LogDataMax(tag: string, message: string, maxNumChars: number): void;
  /** Writes a name and the time now, in UTC if you like. */
  LogDateTime(tag: string, gmt: boolean): void;
  /** Writes an error. */
  LogError(message: string): void;
  /** Writes a line. */
  LogInfo(message: string): void;
  /** Writes a name and a number. */
  LogInt(tag: string, value: number): void;
  /** Writes a name and a number. */
  LogInt64(tag: string, value: number): void;
  /** Writes a name and the time now, with milliseconds. */
  LogTimestamp(tag: string): void;
}

/**
 * Sends e-mails over SMTP and fetches them over POP3.
 * - Only `RequireSslCertVerify` makes a server prove its name.
 * - An SMTP session stays open for the next message. Call `CloseSmtpConnection` at the end: an object that is
 *   collected with an open session says goodbye first, for which the server has up to 5 seconds.
 * - When a server doesn't answer the end of a message, nobody knows whether it has the message. The send fails, and
 *   nothing goes out twice by itself.
 * - An e-mail with a DKIM signature goes out with `SendMimeBytes`, which changes nothing.
 * - A POP3 session lists the mail that was there when it began. A program that looks for new mail again and again
 *   calls `Pop3EndSession` in between.
 * - A POP3 server deletes what is marked when the session ends. With `ImmediateDelete`, as at first, each deleting
 *   call ends it; without, `Pop3EndSession` does, and `Pop3EndSessionNoQuit` or an object that is collected keep
 *   the messages. After a lost connection the next call marks them again, or fails. For many at once take
 *   `DeleteMultiple`.
 * - When a list breaks off, the result has what came, and `LastMethodSuccess` is false. It is true for
 *   `TransferMail` and `TransferMultipleMime` when the server has deleted what they give, and nothing else: the
 *   next call fetches the rest.
 */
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
  /** Seconds to wait for a connection. For what follows, TLS included, the time-out for reading counts. */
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
   * empty: all do. `a or b and c` is read from left to right.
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
  /** The HTTP proxy to connect through; empty: none. It may have a port, as in `proxy:3128`. */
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
  /**
   * Takes an IPv6 address where a name has both kinds. Once a host could only be reached by IPv4, the process tries
   * that first for all hosts.
   */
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
  /** `LOGIN`, `PLAIN`, `CRAM-MD5`, `NTLM` or `XOAUTH2`; `NONE`: no login; empty: the best that the server offers. */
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
  /**
   * The versions of TLS to use, such as `TLS 1.1` or `TLS 1.2 or higher`, which is also what an unknown name means;
   * `default`: all.
   */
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
  /**
   * Logs in to the POP3 server without sending the password, if the server's greeting offers that. Else the
   * password is sent, so use TLS all the same.
   */
  UseApop: boolean;
  /** Certificates and keys for decrypting, from the bytes of a PFX file. */
  AddPfxSourceData(pfx: Buffer | ArrayBufferView, password: string): boolean;
  /** Certificates and keys for decrypting, from a PFX file. */
  AddPfxSourceFile(path: string, password: string): boolean;
  /** The number of e-mails on the POP3 server, or -1. New mail is seen by the next session. */
  CheckMail(): number;
  /** `CheckMail` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  CheckMailAsync(): Task;
  /** Empties the list of `GetBadEmailAddrs`. */
  ClearBadEmailAddresses(): void;
  /** Empties `Pop3SessionLog`. */
  ClearPop3SessionLog(): void;
  /** Empties `SmtpSessionLog`. */
  ClearSmtpSessionLog(): void;
  /** Says goodbye to the SMTP server. Call it at the end. */
  CloseSmtpConnection(): boolean;
  /** `CloseSmtpConnection` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CloseSmtpConnectionAsync(): Task;
  /** Fetches all e-mails and leaves them on the server. */
  CopyMail(): EmailBundle | null;
  /**
   * `CopyMail` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `EmailBundle` takes
   * the result.
   */
  CopyMailAsync(): Task;
  /** Deletes the e-mails of a bundle on the server. */
  DeleteBundle(bundle: EmailBundle): boolean;
  /** `DeleteBundle` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DeleteBundleAsync(bundle: EmailBundle): Task;
  /** Deletes an e-mail by its number, which counts for one session only. */
  DeleteByMsgnum(number: number): boolean;
  /** `DeleteByMsgnum` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DeleteByMsgnumAsync(number: number): Task;
  /** Deletes an e-mail by its id. */
  DeleteByUidl(uidl: string): boolean;
  /** `DeleteByUidl` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DeleteByUidlAsync(uidl: string): Task;
  /** Deletes an e-mail on the server. */
  DeleteEmail(email: Email): boolean;
  /** `DeleteEmail` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DeleteEmailAsync(email: Email): Task;
  /** Deletes e-mails by their ids, in one session. */
  DeleteMultiple(uidls: StringArray): boolean;
  /** `DeleteMultiple` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DeleteMultipleAsync(uidls: StringArray): Task;
  /** Fetches an e-mail by its number, which counts for one session only. */
  FetchByMsgnum(number: number): Email | null;
  /**
   * `FetchByMsgnum` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `Email` takes
   * the result.
   */
  FetchByMsgnumAsync(number: number): Task;
  /** Fetches an e-mail by its id. */
  FetchEmail(uidl: string): Email | null;
  /**
   * `FetchEmail` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `Email` takes the
   * result.
   */
  FetchEmailAsync(uidl: string): Task;
  /** Fetches an e-mail by its id, as MIME bytes. */
  FetchMime(uidl: string): Bytes;
  /** `FetchMime` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  FetchMimeAsync(uidl: string): Task;
  /** Fetches an e-mail by its id into a `BinData`, as MIME. */
  FetchMimeBd(uidl: string, out: BinData): boolean;
  /** `FetchMimeBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  FetchMimeBdAsync(uidl: string, out: BinData): Task;
  /** Fetches an e-mail by its number, as MIME bytes. */
  FetchMimeByMsgnum(number: number): Bytes;
  /** `FetchMimeByMsgnum` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  FetchMimeByMsgnumAsync(number: number): Task;
  /** Fetches e-mails by their ids. */
  FetchMultiple(uidls: StringArray): EmailBundle | null;
  /**
   * `FetchMultiple` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `EmailBundle`
   * takes the result.
   */
  FetchMultipleAsync(uidls: StringArray): Task;
  /** Fetches the headers of e-mails by their ids, with so many lines of the bodies. */
  FetchMultipleHeaders(uidls: StringArray, numBodyLines: number): EmailBundle | null;
  /**
   * `FetchMultipleHeaders` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new
   * `EmailBundle` takes the result.
   */
  FetchMultipleHeadersAsync(uidls: StringArray, numBodyLines: number): Task;
  /** Fetches e-mails by their ids, as MIME texts. */
  FetchMultipleMime(uidls: StringArray): StringArray | null;
  /**
   * `FetchMultipleMime` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new
   * `StringArray` takes the result.
   */
  FetchMultipleMimeAsync(uidls: StringArray): Task;
  /** Fetches a header by the number of the e-mail, with so many lines of the body. */
  FetchSingleHeader(numBodyLines: number, number: number): Email | null;
  /**
   * `FetchSingleHeader` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `Email`
   * takes the result.
   */
  FetchSingleHeaderAsync(numBodyLines: number, number: number): Task;
  /** Fetches a header by the id of the e-mail, with so many lines of the body. */
  FetchSingleHeaderByUidl(numBodyLines: number, uidl: string): Email | null;
  /**
   * `FetchSingleHeaderByUidl` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new
   * `Email` takes the result.
   */
  FetchSingleHeaderByUidlAsync(numBodyLines: number, uidl: string): Task;
  /** Fetches all headers, with so many lines of the bodies. */
  GetAllHeaders(numBodyLines: number): EmailBundle | null;
  /**
   * `GetAllHeaders` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `EmailBundle`
   * takes the result.
   */
  GetAllHeadersAsync(numBodyLines: number): Task;
  /** The recipients that the server refused at the last send. */
  GetBadEmailAddrs(): StringArray | null;
  /** Fetches the whole e-mail to a header. */
  GetFullEmail(header: Email): Email | null;
  /**
   * `GetFullEmail` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `Email` takes
   * the result.
   */
  GetFullEmailAsync(header: Email): Task;
  /** Fetches the headers from one index to another, with so many lines of the bodies. */
  GetHeaders(numBodyLines: number, first: number, last: number): EmailBundle | null;
  /**
   * `GetHeaders` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `EmailBundle`
   * takes the result.
   */
  GetHeadersAsync(numBodyLines: number, first: number, last: number): Task;
  /** The number of e-mails on the POP3 server, or -1. */
  GetMailboxCount(): number;
  /** `GetMailboxCount` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  GetMailboxCountAsync(): Task;
  /** Number, size and id of all e-mails, as XML. */
  GetMailboxInfoXml(): string | null;
  /** `GetMailboxInfoXml` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetMailboxInfoXmlAsync(): Task;
  /** The size of all e-mails on the POP3 server, in bytes. */
  GetMailboxSize(): number;
  /** `GetMailboxSize` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  GetMailboxSizeAsync(): Task;
  /** The certificate of the POP3 server. */
  GetPop3SslServerCert(): Cert | null;
  /** The recipients that the server accepted at the last send. */
  GetSentToEmailAddrs(): StringArray | null;
  /** The size of an e-mail by its id, in bytes. */
  GetSizeByUidl(uidl: string): number;
  /** `GetSizeByUidl` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  GetSizeByUidlAsync(uidl: string): Task;
  /** The certificate of the SMTP server. */
  GetSmtpSslServerCert(): Cert | null;
  /** The ids of all e-mails on the POP3 server. */
  GetUidls(): StringArray | null;
  /**
   * `GetUidls` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `StringArray` takes
   * the result.
   */
  GetUidlsAsync(): Task;
  /** Whether the SMTP server reports about delivery. */
  IsSmtpDsnCapable(): boolean;
  /** `IsSmtpDsnCapable` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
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
  /** `OpenSmtpConnection` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  OpenSmtpConnectionAsync(): Task;
  /** Logs in after `Pop3Connect`. */
  Pop3Authenticate(): boolean;
  /** `Pop3Authenticate` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  Pop3AuthenticateAsync(): Task;
  /** Connects and logs in to the POP3 server. Fetches do so by themselves. */
  Pop3BeginSession(): boolean;
  /** `Pop3BeginSession` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  Pop3BeginSessionAsync(): Task;
  /** Connects to the POP3 server without a login. */
  Pop3Connect(): boolean;
  /** `Pop3Connect` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  Pop3ConnectAsync(): Task;
  /** Ends the POP3 session. What was marked is deleted now. */
  Pop3EndSession(): boolean;
  /** `Pop3EndSession` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  Pop3EndSessionAsync(): Task;
  /** Ends the POP3 session and deletes nothing. */
  Pop3EndSessionNoQuit(): boolean;
  /** `Pop3EndSessionNoQuit` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  Pop3EndSessionNoQuitAsync(): Task;
  /** Tells the POP3 server that the session goes on. */
  Pop3Noop(): boolean;
  /** `Pop3Noop` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  Pop3NoopAsync(): Task;
  /** Takes back what was marked for deletion. */
  Pop3Reset(): boolean;
  /** `Pop3Reset` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  Pop3ResetAsync(): Task;
  /** Sends a POP3 command and gives the first line of the answer. */
  Pop3SendRawCommand(command: string, charset: string): string | null;
  /** `Pop3SendRawCommand` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  Pop3SendRawCommandAsync(command: string, charset: string): Task;
  /** Sends a text over a server. There is no login, unless it is that of `SmtpHost`, or no other was set. */
  QuickSend(sender: string, recipients: string, subject: string, body: string, server: string): boolean;
  /** `QuickSend` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  QuickSendAsync(sender: string, recipients: string, subject: string, body: string, server: string): Task;
  /** The e-mail as `SendEmail` would send it: signed, encrypted, with its patterns replaced. */
  RenderToMime(email: Email): string | null;
  /** Appends the e-mail as it would be sent to a `BinData`. */
  RenderToMimeBd(email: Email, out: BinData): boolean;
  /** The e-mail as it would be sent, as bytes. */
  RenderToMimeBytes(email: Email): Bytes;
  /** Appends the e-mail as it would be sent to a `StringBuilder`. */
  RenderToMimeSb(email: Email, out: StringBuilder): boolean;
  /** Sends the e-mails of a bundle. */
  SendBundle(bundle: EmailBundle): boolean;
  /** `SendBundle` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendBundleAsync(bundle: EmailBundle): Task;
  /** Sends an e-mail. The session stays open for the next one. */
  SendEmail(email: Email): boolean;
  /** `SendEmail` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendEmailAsync(email: Email): Task;
  /** Sends MIME text to a list of recipients. */
  SendMime(sender: string, recipients: string, mime: string): boolean;
  /** `SendMime` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendMimeAsync(sender: string, recipients: string, mime: string): Task;
  /** Sends the MIME bytes of a `BinData` to a list of recipients. */
  SendMimeBd(sender: string, recipients: string, mime: BinData): boolean;
  /** `SendMimeBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendMimeBdAsync(sender: string, recipients: string, mime: BinData): Task;
  /** Sends MIME bytes to a list of recipients, unchanged but for a `Bcc` field: nobody else may see whom it names. */
  SendMimeBytes(sender: string, recipients: string, mime: Buffer | ArrayBufferView): boolean;
  /** `SendMimeBytes` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendMimeBytesAsync(sender: string, recipients: string, mime: Buffer | ArrayBufferView): Task;
  /** Sends MIME text to the addresses in a file, one a line. */
  SendMimeToList(sender: string, listPath: string, mime: string): boolean;
  /** `SendMimeToList` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendMimeToListAsync(sender: string, listPath: string, mime: string): Task;
  /** Sends an e-mail to many addresses. None of them sees the others. */
  SendToDistributionList(email: Email, addresses: StringArray): boolean;
  /** `SendToDistributionList` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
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
  /** `SmtpAuthenticate` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SmtpAuthenticateAsync(): Task;
  /** Connects to the SMTP server without a login. */
  SmtpConnect(): boolean;
  /** `SmtpConnect` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SmtpConnectAsync(): Task;
  /** Tells the SMTP server that the session goes on. */
  SmtpNoop(): boolean;
  /** `SmtpNoop` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SmtpNoopAsync(): Task;
  /** Resets the SMTP session. */
  SmtpReset(): boolean;
  /** `SmtpReset` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SmtpResetAsync(): Task;
  /** Sends an SMTP command, in base64 if you like, and gives the answer. */
  SmtpSendRawCommand(command: string, charset: string, base64: boolean): string | null;
  /** `SmtpSendRawCommand` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  SmtpSendRawCommandAsync(command: string, charset: string, base64: boolean): Task;
  /** Logs in to the SSH server of the tunnel with a key. */
  SshAuthenticatePk(login: string, key: SshKey): boolean;
  /** `SshAuthenticatePk` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SshAuthenticatePkAsync(login: string, key: SshKey): Task;
  /** Logs in to the SSH server of the tunnel with a password. */
  SshAuthenticatePw(login: string, password: string): boolean;
  /** `SshAuthenticatePw` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SshAuthenticatePwAsync(login: string, password: string): Task;
  /** Closes the connection to the SSH server. */
  SshCloseTunnel(): boolean;
  /** `SshCloseTunnel` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SshCloseTunnelAsync(): Task;
  /** Connects to an SSH server, through which later connections go. Log in next. */
  SshOpenTunnel(host: string, port: number): boolean;
  /** `SshOpenTunnel` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SshOpenTunnelAsync(host: string, port: number): Task;
  /** Fetches the e-mails that `Filter` wants, and deletes these on the server. */
  TransferMail(): EmailBundle | null;
  /**
   * `TransferMail` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `EmailBundle`
   * takes the result.
   */
  TransferMailAsync(): Task;
  /** Fetches e-mails by their ids, as MIME texts, and deletes them on the server. */
  TransferMultipleMime(uidls: StringArray): StringArray | null;
  /**
   * `TransferMultipleMime` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new
   * `StringArray` takes the result.
   */
  TransferMultipleMimeAsync(uidls: StringArray): Task;
  /** Uses the certificates and keys of a vault. */
  UseCertVault(vault: XmlCertVault): boolean;
  /** Connects through an `Ssh` object that is connected and logged in. */
  UseSsh(ssh: Ssh): boolean;
  /** Connects through the SSH tunnel of a `Socket`. */
  UseSshTunnel(socket: Socket): boolean;
  /** Whether the POP3 server can be reached. */
  VerifyPopConnection(): boolean;
  /** `VerifyPopConnection` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  VerifyPopConnectionAsync(): Task;
  /** Whether the login to the POP3 server works. */
  VerifyPopLogin(): boolean;
  /** `VerifyPopLogin` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  VerifyPopLoginAsync(): Task;
  /** Asks the SMTP server for the recipients without sending. Those that it refuses go into the list. */
  VerifyRecips(email: Email, badAddresses: StringArray): boolean;
  /** `VerifyRecips` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  VerifyRecipsAsync(email: Email, badAddresses: StringArray): Task;
  /** Whether the SMTP server can be reached. */
  VerifySmtpConnection(): boolean;
  /** `VerifySmtpConnection` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  VerifySmtpConnectionAsync(): Task;
  /** Whether the login to the SMTP server works. */
  VerifySmtpLogin(): boolean;
  /** `VerifySmtpLogin` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  VerifySmtpLoginAsync(): Task;
}

/** The mailboxes of an IMAP server. */
export class Mailboxes extends TolvaneObject {
  /** The number of mailboxes. */
  readonly Count: number;
  /** The flags of a mailbox, with commas between them. */
  GetFlags(index: number): string | null;
  /** The index of a mailbox by its exact name (`inbox` finds INBOX); -1 when there is none. */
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
  /** Takes over the object that a finished task has made. Whether there is one, `TaskSuccess` of the task tells. */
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
  /** Takes over the object that a finished task has made. Whether there is one, `TaskSuccess` of the task tells. */
  LoadTaskResult(task: Task): void;
  /** Removes an id. */
  RemoveId(id: number): void;
  /** The ids with commas between them. */
  ToCommaSeparatedStr(): string | null;
  /** The ids in a short form, such as `1:3,7`. */
  ToCompactString(): string | null;
}

/**
 * Saves web pages, local HTML files and HTML texts with all that they show, as a web archive (MHT) or as an e-mail
 * that is still to be sent (EML), and unpacks archives into files.
 */
export class Mht extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /** What links in local files and in texts are relative to; in texts also the pictures. */
  BaseUrl: string;
  /** Seconds to wait for a connection. For what follows, TLS included, the time-out for reading counts. */
  ConnectTimeout: number;
  /** A file that gets each page as it is in the message. Its frames go into the current directory. */
  DebugHtmlAfter: string;
  /** A file that gets each page as it was. */
  DebugHtmlBefore: string;
  /** The log names each tag that changes. */
  DebugTagCleaning: boolean;
  /** Whether pictures come along. Otherwise pages refer to them where they are. */
  EmbedImages: boolean;
  /** Only pictures from files come along, not those from the web. */
  EmbedLocalOnly: boolean;
  /** Takes fresh responses from the cache. It needs a cache root. */
  FetchFromCache: boolean;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** It is only stored. */
  IgnoreMustRevalidate: boolean;
  /** Caches responses although the server forbids it. */
  IgnoreNoCache: boolean;
  /** Leaves all scripts out. */
  NoScripts: boolean;
  /** Logs in with NTLM only. */
  NtlmAuth: boolean;
  /** How deep the folders below a cache root go: 0 to 2 levels. */
  NumCacheLevels: number;
  /** The number of folders that `AddCacheRoot` has added. */
  readonly NumCacheRoots: number;
  /**
   * Takes an IPv6 address where a name has both kinds. Once a host could only be reached by IPv4, the process tries
   * that first for all hosts.
   */
  PreferIpv6: boolean;
  /** When false, archives leave the scripts out of pages that have something to show without them (`<noscript>`). */
  PreferMHTScripts: boolean;
  /** An HTTP proxy, such as `proxy.example.com:8080`. */
  Proxy: string;
  /** The login for the HTTP proxy. */
  ProxyLogin: string;
  /** The password for the HTTP proxy. */
  ProxyPassword: string;
  /** Seconds without a byte from the server after which a call gives up. */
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
  /** Unpacked parts go where the archive says that they lay, and the page stays as it is. */
  UnpackDirect: boolean;
  /** An unpacked page refers to its parts by relative paths. */
  UnpackUseRelPaths: boolean;
  /** Puts responses into the cache, but for those to requests with a login. It needs a cache root. */
  UpdateCache: boolean;
  /** The page refers to its parts by Content-ID, not by their URLs. Browsers need that to show local pages. */
  UseCids: boolean;
  /** Parts carry the names of their files. */
  UseFilename: boolean;
  /** Without a proxy of its own, uses the one that the environment of the process names. */
  UseIEProxy: boolean;
  /** Parts are marked as content of the page, not as attachments. */
  UseInline: boolean;
  /** The login for the server. */
  WebSiteLogin: string;
  /** The Windows domain of the login, for NTLM. */
  WebSiteLoginDomain: string;
  /** The password for the server. */
  WebSitePassword: string;
  /** Adds a folder for the cache. With several, the files are spread over them. */
  AddCacheRoot(directory: string): void;
  /**
   * Adds a field to each request. Accept-Language and User-Agent replace the one that there is; Authorization is
   * ignored: set `WebSiteLogin`.
   */
  AddCustomHeader(name: string, value: string): void;
  /** Adds a style sheet, a URL or a path, to the head of each page. */
  AddExternalStyleSheet(url: string): void;
  /** Removes all fields, also those that every request has. */
  ClearCustomHeaders(): void;
  /** Leaves out whatever has a URL that matches the pattern, with `*` for any characters, or contains it. */
  ExcludeImagesMatching(pattern: string): void;
  /** Saves the e-mail of a page, which is a URL or a path, to a file. */
  GetAndSaveEML(page: string, path: string): boolean;
  /** `GetAndSaveEML` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  GetAndSaveEMLAsync(page: string, path: string): Task;
  /** Saves the web archive of a page, which is a URL or a path, to a file. */
  GetAndSaveMHT(page: string, path: string): boolean;
  /** `GetAndSaveMHT` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  GetAndSaveMHTAsync(page: string, path: string): Task;
  /** Adds the e-mail of a page to a Zip archive, which is made if there is none. */
  GetAndZipEML(page: string, entryName: string, zipPath: string): boolean;
  /** `GetAndZipEML` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  GetAndZipEMLAsync(page: string, entryName: string, zipPath: string): Task;
  /** Adds the web archive of a page to a Zip archive, which is made if there is none. */
  GetAndZipMHT(page: string, entryName: string, zipPath: string): boolean;
  /** `GetAndZipMHT` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  GetAndZipMHTAsync(page: string, entryName: string, zipPath: string): Task;
  /** The path of a cache root. */
  GetCacheRoot(index: number): string | null;
  /** The e-mail of a page, which is a URL or a path. */
  GetEML(page: string): string | null;
  /** `GetEML` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetEMLAsync(page: string): Task;
  /** The web archive of a page, which is a URL or a path. */
  GetMHT(page: string): string | null;
  /** `GetMHT` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetMHTAsync(page: string): Task;
  /** The e-mail of an HTML text. */
  HtmlToEML(html: string): string | null;
  /** `HtmlToEML` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  HtmlToEMLAsync(html: string): Task;
  /** Saves the e-mail of an HTML text to a file. */
  HtmlToEMLFile(html: string, path: string): boolean;
  /** `HtmlToEMLFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  HtmlToEMLFileAsync(html: string, path: string): Task;
  /** The web archive of an HTML text. */
  HtmlToMHT(html: string): string | null;
  /** `HtmlToMHT` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  HtmlToMHTAsync(html: string): Task;
  /** Saves the web archive of an HTML text to a file. */
  HtmlToMHTFile(html: string, path: string): boolean;
  /** `HtmlToMHTFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  HtmlToMHTFileAsync(html: string, path: string): Task;
  /** Removes a field from all requests. */
  RemoveCustomHeader(name: string): void;
  /**
   * Forgets added style sheets and patterns, and resets `PreferMHTScripts`, `NoScripts`, `EmbedLocalOnly` and
   * `EmbedImages`.
   */
  RestoreDefaults(): void;
  /**
   * Makes an HTML file of a web archive, and a folder of all that it shows. A text of more than 512 bytes is the
   * archive itself, not its path.
   */
  UnpackMHT(path: string, unpackDir: string, htmlFilename: string, partsDir: string): boolean;
  /** Makes an HTML file of a web archive, and a folder of all that it shows. */
  UnpackMHTString(mht: string, unpackDir: string, htmlFilename: string, partsDir: string): boolean;
}

/**
 * A MIME message or one of its parts: headers, bodies, parts within parts, signatures and encryption.
 * - An e-mail needs the fields `MIME-Version: 1.0` and `Date`, too: set them, or make it with `Email`.
 * - `X-SignaturesValid` speaks of the signed parts that were found. What lies beside them in the message may be
 *   anybody's.
 * - Loading and `AddDetachedSignature` begin a new tree: part objects from before stay with the old one, and the
 *   recipients of `AddEncryptCert` are forgotten. Name them right before `EncryptN`.
 * - The same `AppendPart` leaves From, To and Subject with the first part. Set them afterwards, or call
 *   `ConvertToMultipartMixed` first, which keeps them.
 * - Changes below a signed part are not written: its signed bytes are.
 */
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
  AddPfxSourceData(pfx: Buffer | ArrayBufferView, password: string): boolean;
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
  DecryptUsingPfxData(pfx: Buffer | ArrayBufferView, password: string): boolean;
  /** Decrypts with a key from a PFX file. */
  DecryptUsingPfxFile(path: string, password: string): boolean;
  /** Encrypts for one certificate. */
  Encrypt(cert: Cert): boolean;
  /** Encrypts for all that `AddEncryptCert` has named. */
  EncryptN(): boolean;
  /** Writes the bodies of all parts that have a `Filename` into a folder and gives the paths. */
  ExtractPartsToFiles(directory: string): StringArray | null;
  /** The certificate that has issued another one, among those that the object knows. */
  FindIssuer(cert: Cert): Cert | null;
  /** Appends the decoded body to a `BinData`. */
  GetBodyBd(out: BinData): boolean;
  /** The decoded body as bytes. */
  GetBodyBinary(): Bytes;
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
  /** The whole message as text, which may be written to a file in UTF-8. */
  GetMime(): string | null;
  /** Appends the whole message to a `BinData`. */
  GetMimeBd(out: BinData): boolean;
  /** The whole message as bytes. */
  GetMimeBytes(): Bytes;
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
  /** Whether the content type begins with `text/`. A part that names no type is a text, too, but gives false. */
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
  LoadMimeBytes(bytes: Buffer | ArrayBufferView): boolean;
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
  /** A text becomes the body. The header stays as it is, but for what doesn't fit the text, such as its charset. */
  SetBody(text: string): void;
  /** Bytes become the body, in base64. */
  SetBodyFromBinary(bytes: Buffer | ArrayBufferView): boolean;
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
  /** 1, as at first, or 2, which is safer. */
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

/** Signs requests by OAuth 1.0a: set the fields, call `GenNonce` and `GenTimestamp`, then `Generate`. */
export class OAuth1 extends LoggingObject {
  /** The parameters for the header field `Authorization`. Put `OAuth ` in front. */
  readonly AuthorizationHeader: string;
  /** The text that was signed. */
  readonly BaseString: string;
  /** The key that the provider has given to your program. */
  ConsumerKey: string;
  /** The secret that belongs to `ConsumerKey`. */
  ConsumerSecret: string;
  /** The signature, percent-encoded. */
  readonly EncodedSignature: string;
  /** The URL with all parameters but the signature: append `&oauth_signature=` and `EncodedSignature`. */
  readonly GeneratedUrl: string;
  /** The key that has signed. */
  readonly HmacKey: string;
  /** A random text for this request: see `GenNonce`. */
  Nonce: string;
  /** The method of the request in capitals, such as `GET`. */
  OauthMethod: string;
  /**
   * The URL of the request as servers sign it: the host in small letters, no usual port, at least `/` for the path.
   * Give its query with `AddParam`.
   */
  OauthUrl: string;
  /** `1.0`. */
  OauthVersion: string;
  /** All parameters as they were signed. */
  readonly QueryString: string;
  /** A realm that you may put into the header. Nothing here uses it. */
  Realm: string;
  /** The signature in base64. */
  readonly Signature: string;
  /** `HMAC-SHA1`, as at first, `HMAC-SHA256`, `RSA-SHA1` or `RSA-SHA256`. */
  SignatureMethod: string;
  /** The time of this request: see `GenTimestamp`. */
  Timestamp: string;
  /** The token of the user. */
  Token: string;
  /** The secret that belongs to `Token`. */
  TokenSecret: string;
  /** Sets a parameter of the request. */
  AddParam(name: string, value: string): boolean;
  /** Signs the request. */
  Generate(): boolean;
  /** Makes a new `Nonce` of so many random bytes. */
  GenNonce(numBytes: number): boolean;
  /** Sets `Timestamp` to now. */
  GenTimestamp(): boolean;
  /** Removes a parameter of the request. */
  RemoveParam(name: string): boolean;
  /** The private key for `RSA-SHA1` and `RSA-SHA256`. */
  SetRsaKey(key: PrivateKey): boolean;
}

/**
 * Gets access tokens for a desktop application: the user signs in with a browser, which comes back to a port of
 * this machine. Open the URL of `StartAuth` in a browser, then call `Monitor`.
 * - Only browsers of this machine reach the page that waits for them, unless `LocalHost` names another address.
 * - Codes and secrets go only to a server whose certificate is good. For a private one, hand over a `Socket` with
 *   `UseConnection`: then its settings hold.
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
  /** What was said at the last sign-in, and why it failed if it did: `AuthFlowState` tells. */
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
  /** `Monitor` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  MonitorAsync(): Task;
  /**
   * Gets a new `AccessToken` with the `RefreshToken`. Store that again: it may be a new one. A refusal leaves no
   * `AccessToken`.
   */
  RefreshAccessToken(): boolean;
  /** `RefreshAccessToken` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  RefreshAccessTokenAsync(): Task;
  /** A header field for the requests of `RefreshAccessToken`. Without a value, it goes. */
  SetRefreshHeader(name: string, value: string): boolean;
  /** `SetRefreshHeader` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SetRefreshHeaderAsync(name: string, value: string): Task;
  /** Waits that many milliseconds and blocks the script meanwhile. */
  SleepMs(ms: number): void;
  /** Begins to wait for the browser, and gives the URL to open in it. */
  StartAuth(): string | null;
  /**
   * Asks for tokens over that socket, with its settings. If it leads elsewhere, it is connected to the
   * `TokenEndpoint`.
   */
  UseConnection(socket: Socket): boolean;
}

/** Keys and certificates in PEM files, also together. */
export class Pem extends ReportingObject {
  /** Loading adds to what is there. */
  AppendMode: boolean;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** The number of certificates. */
  readonly NumCerts: number;
  /** The number of revocation lists. */
  readonly NumCrls: number;
  /** The number of requests for certificates. */
  readonly NumCsrs: number;
  /** The number of private keys. */
  readonly NumPrivateKeys: number;
  /** The number of public keys. */
  readonly NumPublicKeys: number;
  /** `pkcs8`, or `pkcs1` for the older form. */
  PrivateKeyFormat: string;
  /** `pkcs8`, or `pkcs1` for the older form. */
  PublicKeyFormat: string;
  /** Adds a certificate, with its issuers if you like. */
  AddCert(cert: Cert, includeChain: boolean): boolean;
  /** Adds an item from encoded text: `cert`, `privateKey`, `publicKey`, `csr` or `crl`. */
  AddItem(itemType: string, encoding: string, itemData: string): boolean;
  /** Adds a private key. */
  AddPrivateKey(key: PrivateKey): boolean;
  /** Adds a private key with its certificates. */
  AddPrivateKey2(key: PrivateKey, chain: CertChain): boolean;
  /** Adds a public key. */
  AddPublicKey(key: PublicKey): boolean;
  /** Removes all items. */
  Clear(): boolean;
  /** A certificate by its index. */
  GetCert(index: number): Cert | null;
  /** An item by its type and index, as encoded text. Keys have the subtypes `pkcs1` and `pkcs8`. */
  GetEncodedItem(itemType: string, itemSubType: string, encoding: string, index: number): string | null;
  /** A private key by its index. */
  GetPrivateKey(index: number): PrivateKey | null;
  /** A public key by its index. */
  GetPublicKey(index: number): PublicKey | null;
  /** Loads the certificates of a file of type `.p7b`, from its bytes. */
  LoadP7b(bundle: Buffer | ArrayBufferView): boolean;
  /** `LoadP7b` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  LoadP7bAsync(bundle: Buffer | ArrayBufferView): Task;
  /** Loads the certificates of a file of type `.p7b`. */
  LoadP7bFile(path: string): boolean;
  /** `LoadP7bFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  LoadP7bFileAsync(path: string): Task;
  /**
   * Loads a PEM text. The password counts for encrypted keys. An item that can't be read makes it false; the others
   * are there.
   */
  LoadPem(text: string, password: string): boolean;
  /** `LoadPem` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  LoadPemAsync(text: string, password: string): Task;
  /** Loads a PEM file: see `LoadPem`. */
  LoadPemFile(path: string, password: string): boolean;
  /** `LoadPemFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  LoadPemFileAsync(path: string, password: string): Task;
  /** Removes a certificate by its index. */
  RemoveCert(index: number): boolean;
  /** Removes a private key by its index. */
  RemovePrivateKey(index: number): boolean;
  /** All of it as a key store for Java. */
  ToJks(alias: string, password: string): JavaKeyStore | null;
  /** All of it as PEM. */
  ToPem(): string | null;
  /**
   * Parts of it as PEM. Keys are encrypted when `encryptAlg` is `aes128`, `aes192`, `aes256` or `3des`, and plain
   * when it is empty.
   */
  ToPemEx(extendedAttrs: boolean, noKeys: boolean, noCerts: boolean, noCaCerts: boolean, encryptAlg: string, password: string): string | null;
  /** All of it as a PFX file. */
  ToPfx(): Pfx | null;
}

/**
 * A PFX file (PKCS#12): private keys with their certificates under a password. `ToJavaKeyStore` also gives the
 * secret keys that Java keeps in such files.
 */
export class Pfx extends LoggingObject {
  /** The number of certificates. */
  readonly NumCerts: number;
  /** The number of private keys. */
  readonly NumPrivateKeys: number;
  /** Adds a certificate with its private key, which it must have. */
  AddCert(cert: Cert, includeChain: boolean): boolean;
  /** Adds a private key with its certificates. */
  AddPrivateKey(key: PrivateKey, chain: CertChain): boolean;
  /** A certificate by its index. */
  GetCert(index: number): Cert | null;
  /** A private key by its index. */
  GetPrivateKey(index: number): PrivateKey | null;
  /** Loads the keys of a PEM text with their certificates. */
  LoadPem(text: string, password: string): boolean;
  /** Loads the bytes of a PFX file. */
  LoadPfxBytes(bytes: Buffer | ArrayBufferView, password: string): boolean;
  /** Loads a PFX file that is given as encoded text. */
  LoadPfxEncoded(text: string, encoding: string, password: string): boolean;
  /** Loads a PFX file. */
  LoadPfxFile(path: string, password: string): boolean;
  /** All of it as the bytes of a PFX file. */
  ToBinary(password: string): Bytes;
  /** All of it as a PFX file in encoded text. */
  ToEncodedString(password: string, encoding: string): string | null;
  /** Writes a PFX file. */
  ToFile(password: string, path: string): boolean;
  /** All of it as a key store for Java. */
  ToJavaKeyStore(alias: string, password: string): JavaKeyStore | null;
  /** All of it as PEM. */
  ToPem(): string | null;
  /** Parts of it as PEM, with the keys encrypted by `encryptAlg`, such as `aes256`; empty: not. */
  ToPemEx(extendedAttrs: boolean, noKeys: boolean, noCerts: boolean, noCaCerts: boolean, encryptAlg: string, password: string): string | null;
  /** Looks for issuers in a vault. */
  UseCertVault(vault: XmlCertVault): boolean;
}

/** A private key, RSA, DSA, of a curve or Ed25519, in all usual forms. An Ed25519 key has no other than PEM and DER. */
export class PrivateKey extends LoggingObject {
  /** The size of the key in bits. */
  readonly BitLength: number;
  /** `rsa`, `dsa`, `ecc`, `ed25519` or `empty`. */
  readonly KeyType: string;
  /** The cipher of encrypted forms: `aes128`, `aes192`, `aes256`, or `3des`, as at first and for every other name. */
  Pkcs8EncryptAlg: string;
  /** The key as JWK. */
  GetJwk(): string | null;
  /** The fingerprint of the key as JWK, with a hash such as `sha256`. */
  GetJwkThumbprint(hashName: string): string | null;
  /** The key in its older form, as bytes. */
  GetPkcs1(): Bytes;
  /** The key in its older form, as encoded text. */
  GetPkcs1ENC(encoding: string): string | null;
  /** The key in its older form, as PEM. */
  GetPkcs1Pem(): string | null;
  /** The key in the form PKCS#8, as bytes. */
  GetPkcs8(): Bytes;
  /** The key in the form PKCS#8, as encoded text. */
  GetPkcs8ENC(encoding: string): string | null;
  /** The encrypted key as bytes. */
  GetPkcs8Encrypted(password: string): Bytes;
  /** The encrypted key as encoded text. */
  GetPkcs8EncryptedENC(encoding: string, password: string): string | null;
  /** The encrypted key as PEM. */
  GetPkcs8EncryptedPem(password: string): string | null;
  /** The key in the form PKCS#8, as PEM. */
  GetPkcs8Pem(): string | null;
  /** The public key that belongs to it. */
  GetPublicKey(): PublicKey | null;
  /** The key as XML. */
  GetXml(): string | null;
  /** Reads a key in any form. The password counts for encrypted ones. */
  LoadAnyFormat(bytes: BinData, password: string): boolean;
  /** Reads an encrypted key from PEM. */
  LoadEncryptedPem(pem: string, password: string): boolean;
  /** Reads an encrypted key from a PEM file. */
  LoadEncryptedPemFile(path: string, password: string): boolean;
  /** Reads a key from JWK. */
  LoadJwk(json: string): boolean;
  /** Reads a key from PEM. A short text such as `key.pem` names a file. */
  LoadPem(pem: string): boolean;
  /** Reads a key from a PEM file. */
  LoadPemFile(path: string): boolean;
  /** Reads a key in its older form, from bytes. */
  LoadPkcs1(der: Buffer | ArrayBufferView): boolean;
  /** Reads a key in its older form, from a file. */
  LoadPkcs1File(path: string): boolean;
  /** Reads a key in the form PKCS#8, from bytes. */
  LoadPkcs8(der: Buffer | ArrayBufferView): boolean;
  /** Reads an encrypted key from bytes. */
  LoadPkcs8Encrypted(der: Buffer | ArrayBufferView, password: string): boolean;
  /** Reads an encrypted key from a file. */
  LoadPkcs8EncryptedFile(path: string, password: string): boolean;
  /** Reads a key in the form PKCS#8, from a file. */
  LoadPkcs8File(path: string): boolean;
  /** Reads a key from XML. */
  LoadXml(xml: string): boolean;
  /** Reads a key from an XML file. */
  LoadXmlFile(path: string): boolean;
  /** Writes the key to a PEM file, in the form PKCS#8. */
  SavePemFile(path: string): boolean;
  /** Writes the key to a file, in its older form. */
  SavePkcs1File(path: string): boolean;
  /** Writes the encrypted key to a file. */
  SavePkcs8EncryptedFile(password: string, path: string): boolean;
  /** Writes the encrypted key to a PEM file. */
  SavePkcs8EncryptedPemFile(password: string, path: string): boolean;
  /** Writes the key to a file, in the form PKCS#8. */
  SavePkcs8File(path: string): boolean;
  /** Writes the key to a PEM file in its older form, despite the name. */
  SavePkcs8PemFile(path: string): boolean;
  /** Writes the key to an XML file. */
  SaveXmlFile(path: string): boolean;
}

/** Random bytes, numbers, texts and passwords. */
export class Prng extends LoggingObject {
  /** Always `fortuna`. */
  PrngName: string;
  /** Adds randomness of your own, from encoded text. */
  AddEntropy(entropy: string, encoding: string): boolean;
  /** Adds randomness of your own. */
  AddEntropyBytes(entropy: Buffer | ArrayBufferView): boolean;
  /** The gathered randomness, for `ImportEntropy` in a later run. */
  ExportEntropy(): string | null;
  /** A new key for Firebase. Later ones are sorted behind it. */
  FirebasePushId(): string | null;
  /** So many random bytes as encoded text. */
  GenRandom(count: number, encoding: string): string | null;
  /** Appends so many random bytes to a `BinData`. */
  GenRandomBd(count: number, out: BinData): boolean;
  /** So many random bytes. */
  GenRandomBytes(count: number): Bytes;
  /** So many random bytes straight from the system, as encoded text. */
  GetEntropy(count: number, encoding: string): string | null;
  /** So many random bytes straight from the system. */
  GetEntropyBytes(count: number): Bytes;
  /** Takes the randomness that `ExportEntropy` has given. */
  ImportEntropy(pools: string): boolean;
  /** A random number from `low` to `high`, both included. */
  RandomInt(low: number, high: number): number;
  /**
   * A random password of so many characters. The flags ask for a digit and for letters of both cases; one character
   * comes from `oneOf`, none from `excluded`.
   */
  RandomPassword(length: number, digit: boolean, bothCases: boolean, oneOf: string, excluded: string): string | null;
  /** A random text of digits and letters, as the flags say. */
  RandomString(length: number, digits: boolean, lowerCase: boolean, upperCase: boolean): string | null;
}

/**
 * A public key, in all usual forms. An Ed25519 key has no other than PEM and DER.
 * - Most programs want RSA keys with `shortForm` false, and keys of curves with true: it names the curve, where the
 *   long form spells it out.
 */
export class PublicKey extends LoggingObject {
  /** The size of the key in bits. */
  readonly KeySize: number;
  /** `rsa`, `dsa`, `ecc`, `ed25519` or `empty`. */
  readonly KeyType: string;
  /** The key as bytes. `shortForm` gives RSA keys without their type. */
  GetDer(shortForm: boolean): Bytes;
  /** The key as encoded text. `shortForm` gives RSA keys without their type. */
  GetEncoded(shortForm: boolean, encoding: string): string | null;
  /** The key as JWK. */
  GetJwk(): string | null;
  /** The fingerprint of the key as JWK, with a hash such as `sha256`. */
  GetJwkThumbprint(hashName: string): string | null;
  /** The key as PEM. `shortForm` gives RSA keys without their type. */
  GetPem(shortForm: boolean): string | null;
  /** The key as XML. */
  GetXml(): string | null;
  /** Reads a key from base64. */
  LoadBase64(text: string): boolean;
  /** Reads a key from bytes. */
  LoadFromBinary(der: Buffer | ArrayBufferView): boolean;
  /** Reads a key from a file in any form. */
  LoadFromFile(path: string): boolean;
  /** Reads a key from PEM, JWK, XML or base64. */
  LoadFromString(text: string): boolean;
  /** Writes the key to a file, as DER. */
  SaveDerFile(shortForm: boolean, path: string): boolean;
  /** Writes the key to a PEM file. */
  SavePemFile(shortForm: boolean, path: string): boolean;
  /** Writes the key to an XML file. */
  SaveXmlFile(path: string): boolean;
}

/** A point in time, in all forms that others want. `local` means local time, else UTC. */
export class QxDateTime extends LoggingObject {
  /** 1 when daylight saving time holds, 0 when not, -1 when it is not known. */
  readonly IsDst: number;
  /** Seconds by which local time is ahead of UTC. */
  readonly UtcOffset: number;
  /** Adds days, or takes them off. */
  AddDays(n: number): boolean;
  /** Adds seconds, or takes them off. */
  AddSeconds(n: number): boolean;
  /** Reads what `Serialize` has written. Any other text changes nothing. */
  DeSerialize(text: string): void;
  /** Seconds from the other time to this one. */
  DiffSeconds(other: QxDateTime): number;
  /** Whether this time comes within so many `minutes`, `hours`, `days` or `seconds` from now. */
  ExpiresWithin(n: number, units: string): boolean;
  /** The time as a `Date`. */
  GetAsDateTime(local: boolean): Date | null;
  /** The time as ticks of 100 ns since the year 1. */
  GetAsDateTimeTicks(local: boolean): number;
  /** The time as a number of DOS, with the date in its upper half. */
  GetAsDosDate(local: boolean): number;
  /** The time in a format such as `YYYY-MM-DDThh:mm:ssTZD`. */
  GetAsIso8601(format: string, local: boolean): string | null;
  /** The time as days since 30 December 1899. */
  GetAsOleDate(local: boolean): number;
  /** The time as in e-mails, such as `Thu, 21 Mar 2019 10:15:00 GMT`. */
  GetAsRfc822(local: boolean): string | null;
  /** The time such as `2019-03-21T10:15:00Z`. */
  GetAsTimestamp(local: boolean): string | null;
  /** Seconds since 1970. */
  GetAsUnixTime(local: boolean): number;
  /** Seconds since 1970. */
  GetAsUnixTime64(local: boolean): number;
  /** Seconds since 1970, as text. */
  GetAsUnixTimeStr(local: boolean): string | null;
  /** Year, month and the other fields. */
  GetDtObj(local: boolean): DtObj | null;
  /** Takes over the object that a finished task has made. Whether there is one, `TaskSuccess` of the task tells. */
  LoadTaskResult(task: Task): void;
  /** Whether this time is more than so many `minutes`, `hours`, `days` or `seconds` ago. */
  OlderThan(n: number, units: string): boolean;
  /** The time as text, for `DeSerialize`. */
  Serialize(): string | null;
  /** Sets the time to now. */
  SetFromCurrentSystemTime(): boolean;
  /** Sets the time from a `Date`. */
  SetFromDateTime(local: boolean, time: Date): boolean;
  /** Sets the time from ticks of 100 ns since the year 1. */
  SetFromDateTimeTicks(local: boolean, ticks: number): boolean;
  /** Sets the time from a number of DOS, with the date in its upper half. */
  SetFromDosDate(local: boolean, dateAndTime: number): boolean;
  /** Sets the time from year, month and the other fields. */
  SetFromDtObj(fields: DtObj): boolean;
  /** Sets the time from seconds since 1900. */
  SetFromNtpTime(seconds: number): boolean;
  /** Sets the time from days since 30 December 1899. */
  SetFromOleDate(local: boolean, date: number): boolean;
  /** Sets the time from a text as in e-mails, such as `Thu, 21 Mar 2019 10:15:00 GMT`. */
  SetFromRfc822(text: string): boolean;
  /** Sets the time from a text such as `2019-03-21T10:15:00Z`. Without a zone it is UTC; a date alone is refused. */
  SetFromTimestamp(text: string): boolean;
  /** Sets the time from seconds since 1970. */
  SetFromUnixTime(local: boolean, seconds: number): boolean;
  /** Sets the time from seconds since 1970. */
  SetFromUnixTime64(local: boolean, seconds: number): boolean;
}

/**
 * Requests to a web service over one connection that is kept. Header fields, parameters, parts and logins stay for
 * the next request. Of the logins, the one that was set last counts. A `FullRequest...` method succeeds when there
 * was an answer: look at `ResponseStatusCode`.
 * - A `Rest` object of its own checks no certificate. Set `RequireSslCertVerify` on a `Socket` and hand that over
 *   with `UseConnection`.
 * - Values are encoded on their way: give `AddQueryParam` and `AddPathParam` plain text. A path keeps the escapes
 *   that it has.
 * - Without `autoReconnect`, a request fails once the server has closed the connection. With it, only GET and HEAD
 *   are sent a second time when nobody knows whether the first one arrived.
 * - After `SendReq...` call `ReadResponseHeader` and then one `ReadResp...` method. What you leave unread is
 *   dropped.
 * - A stream without a source sends what the script writes into it: run the request as a task, write, and call
 *   `WriteClose`.
 */
export class Rest extends ReportingObject {
  /** It is only stored: servers refuse folded lines. */
  AllowHeaderFolding: boolean;
  /** It is only stored. */
  AllowHeaderQB: boolean;
  /**
   * The field `Authorization` of all requests, in the place of the login that was set before. With such a login it
   * tells what the last request has sent.
   */
  Authorization: string;
  /**
   * Why the last connect failed: 0 it did not, 1 no host name, 2 unknown host, 3 no answer from DNS, 4 aborted, 6
   * time-out, 7 refused, 50 the proxy wants a login, from 100 on TLS (106: invalid certificate).
   */
  readonly ConnectFailReason: number;
  /** Milliseconds to wait for a connection, 30000 at first. For what follows, `IdleTimeoutMs` counts. */
  ConnectTimeoutMs: number;
  /** Requests go to nobody: `GetLastDebugRequest` shows what would have been sent. */
  DebugMode: boolean;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** The field `Host`, when it must not be the name that `Connect` got. Set it after `Connect`, which removes it. */
  Host: string;
  /** Milliseconds without a byte after which a call gives up, 30000 at first; 0: it waits for hours. */
  IdleTimeoutMs: number;
  /** The header of the last request. */
  readonly LastRequestHeader: string;
  /** The first line of the last request, such as `GET /a HTTP/1.1`, with its CR LF. */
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
  /** The status of the answer, such as 200 or 404; -1 when the last request got none. */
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
  /**
   * Sets parameters from a text such as `a=1&b=2`. Of one name the last value counts: repeated names belong into
   * the path of the request.
   */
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
  /** `Connect` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ConnectAsync(host: string, port: number, tls: boolean, autoReconnect: boolean): Task;
  /** Closes the connection, and ends a request that waits. */
  Disconnect(maxWaitMs: number): boolean;
  /** `Disconnect` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DisconnectAsync(maxWaitMs: number): Task;
  /** Sends the bytes of a `BinData` and gets the text of the answer. */
  FullRequestBd(verb: string, path: string, body: BinData, answer: StringBuilder): boolean;
  /** `FullRequestBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  FullRequestBdAsync(verb: string, path: string, body: BinData, answer: StringBuilder): Task;
  /** Sends bytes and gives the text of the answer. */
  FullRequestBinary(verb: string, path: string, body: Buffer | ArrayBufferView): string | null;
  /** `FullRequestBinary` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  FullRequestBinaryAsync(verb: string, path: string, body: Buffer | ArrayBufferView): Task;
  /** Sends the query parameters as a form and gives the text of the answer. */
  FullRequestFormUrlEncoded(verb: string, path: string): string | null;
  /**
   * `FullRequestFormUrlEncoded` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the
   * result.
   */
  FullRequestFormUrlEncodedAsync(verb: string, path: string): Task;
  /** Sends the parts and gives the text of the answer. */
  FullRequestMultipart(verb: string, path: string): string | null;
  /** `FullRequestMultipart` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  FullRequestMultipartAsync(verb: string, path: string): Task;
  /** Sends a request without a body and gives the text of the answer. */
  FullRequestNoBody(verb: string, path: string): string | null;
  /** `FullRequestNoBody` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  FullRequestNoBodyAsync(verb: string, path: string): Task;
  /** Sends a request without a body and gets the bytes of the answer. */
  FullRequestNoBodyBd(verb: string, path: string, answer: BinData): boolean;
  /** `FullRequestNoBodyBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  FullRequestNoBodyBdAsync(verb: string, path: string, answer: BinData): Task;
  /** Sends a request without a body and gets the text of the answer. */
  FullRequestNoBodySb(verb: string, path: string, answer: StringBuilder): boolean;
  /** `FullRequestNoBodySb` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  FullRequestNoBodySbAsync(verb: string, path: string, answer: StringBuilder): Task;
  /** Sends the text of a `StringBuilder` and gets the text of the answer. */
  FullRequestSb(verb: string, path: string, body: StringBuilder, answer: StringBuilder): boolean;
  /** `FullRequestSb` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  FullRequestSbAsync(verb: string, path: string, body: StringBuilder, answer: StringBuilder): Task;
  /** Sends what a stream brings and gives the text of the answer. */
  FullRequestStream(verb: string, path: string, body: Stream): string | null;
  /** `FullRequestStream` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  FullRequestStreamAsync(verb: string, path: string, body: Stream): Task;
  /** Sends a text and gives the text of the answer. */
  FullRequestString(verb: string, path: string, body: string): string | null;
  /** `FullRequestString` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  FullRequestStringAsync(verb: string, path: string, body: string): Task;
  /** What the last request would have sent, in `DebugMode`. */
  GetLastDebugRequest(out: BinData): boolean;
  /** Reads the body of the answer into a `BinData`. */
  ReadRespBd(out: BinData): boolean;
  /** `ReadRespBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ReadRespBdAsync(out: BinData): Task;
  /** Reads the body of the answer as bytes. */
  ReadRespBodyBinary(): Bytes;
  /** `ReadRespBodyBinary` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  ReadRespBodyBinaryAsync(): Task;
  /** Reads the body of the answer into a stream. With `setCharset`, the stream's charset becomes that of the answer. */
  ReadRespBodyStream(out: Stream, setCharset: boolean): boolean;
  /** `ReadRespBodyStream` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ReadRespBodyStreamAsync(out: Stream, setCharset: boolean): Task;
  /** Reads the body of the answer as text. */
  ReadRespBodyString(): string | null;
  /** `ReadRespBodyString` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  ReadRespBodyStringAsync(): Task;
  /** Waits for the answer to a `SendReq...` method and gives its status, or -1. Then read the body. */
  ReadResponseHeader(): number;
  /** `ReadResponseHeader` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  ReadResponseHeaderAsync(): Task;
  /** Reads the text of the answer and appends it to a `StringBuilder`. */
  ReadRespSb(out: StringBuilder): boolean;
  /** `ReadRespSb` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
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
  /** `SendReqBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendReqBdAsync(verb: string, path: string, body: BinData): Task;
  /** Sends a request with bytes, and does not wait for the answer. */
  SendReqBinaryBody(verb: string, path: string, body: Buffer | ArrayBufferView): boolean;
  /** `SendReqBinaryBody` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendReqBinaryBodyAsync(verb: string, path: string, body: Buffer | ArrayBufferView): Task;
  /** Sends the query parameters as a form, and does not wait for the answer. */
  SendReqFormUrlEncoded(verb: string, path: string): boolean;
  /** `SendReqFormUrlEncoded` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendReqFormUrlEncodedAsync(verb: string, path: string): Task;
  /** Sends a request with the parts, and does not wait for the answer. */
  SendReqMultipart(verb: string, path: string): boolean;
  /** `SendReqMultipart` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendReqMultipartAsync(verb: string, path: string): Task;
  /** Sends a request without a body, and does not wait for the answer: call `ReadResponseHeader` next. */
  SendReqNoBody(verb: string, path: string): boolean;
  /** `SendReqNoBody` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendReqNoBodyAsync(verb: string, path: string): Task;
  /** Sends a request with the text of a `StringBuilder`, and does not wait for the answer. */
  SendReqSb(verb: string, path: string, body: StringBuilder): boolean;
  /** `SendReqSb` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendReqSbAsync(verb: string, path: string, body: StringBuilder): Task;
  /** Sends a request with what a stream brings, and does not wait for the answer. */
  SendReqStreamBody(verb: string, path: string, body: Stream): boolean;
  /** `SendReqStreamBody` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendReqStreamBodyAsync(verb: string, path: string, body: Stream): Task;
  /** Sends a request with a text, and does not wait for the answer. */
  SendReqStringBody(verb: string, path: string, body: string): boolean;
  /** `SendReqStringBody` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendReqStringBodyAsync(verb: string, path: string, body: string): Task;
  /** Signs requests as Amazon's services want it. */
  SetAuthAws(settings: AuthAws): boolean;
  /** Sends the access token of that object. */
  SetAuthAzureAD(tokens: AuthAzureAD): boolean;
  /** Adds the shared access signature of that object. */
  SetAuthAzureSas(settings: AuthAzureSAS): boolean;
  /** Signs requests as Azure Storage wants it. */
  SetAuthAzureStorage(settings: AuthAzureStorage): boolean;
  /** Sends a login and a password. Empty texts end any login. */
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
  SetMultipartBodyBinary(body: Buffer | ArrayBufferView): boolean;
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

/**
 * RSA encryption and signatures. Secrets are encrypted with `usePrivateKey` false, and decrypted with true.
 * - A hash that it does not know by name means SHA-1, and the log says so.
 * - Checks take either padding, and those that hash the data try the other usual hashes too, down to MD5. To hold a
 *   signature to one hash, make that hash yourself and call `VerifyHash`.
 */
export class Rsa extends LoggingObject {
  /** The charset of texts that are encrypted or signed. */
  Charset: string;
  /** How bytes look as text in methods ending in `ENC`: `base64`, as at first, `hex` and others. */
  EncodingMode: string;
  /** Reverses the order of bytes, for some old programs. */
  LittleEndian: boolean;
  /** Leaves the padding on what was decrypted. */
  NoUnpad: boolean;
  /** The size of the key in bits. */
  readonly NumBits: number;
  /** The hash of OAEP padding, `sha1` at first. */
  OaepHash: string;
  /** The mask hash of OAEP padding, `sha1` at first. */
  OaepMgfHash: string;
  /** Encrypts with OAEP padding and signs with PSS, in place of the older ones. */
  OaepPadding: boolean;
  /** Decrypts the bytes of a `BinData`. */
  DecryptBd(data: BinData, usePrivateKey: boolean): boolean;
  /** Decrypts bytes. */
  DecryptBytes(data: Buffer | ArrayBufferView, usePrivateKey: boolean): Bytes;
  /** Decrypts encoded text and gives bytes. */
  DecryptBytesENC(data: string, usePrivateKey: boolean): Bytes;
  /** Decrypts bytes that hold a text. */
  DecryptString(data: Buffer | ArrayBufferView, usePrivateKey: boolean): string | null;
  /** Decrypts encoded text that holds a text. */
  DecryptStringENC(data: string, usePrivateKey: boolean): string | null;
  /** Encrypts the bytes of a `BinData`. */
  EncryptBd(data: BinData, usePrivateKey: boolean): boolean;
  /** Encrypts bytes. */
  EncryptBytes(data: Buffer | ArrayBufferView, usePrivateKey: boolean): Bytes;
  /** Encrypts bytes and gives encoded text. */
  EncryptBytesENC(data: Buffer | ArrayBufferView, usePrivateKey: boolean): string | null;
  /** Encrypts a text and gives bytes. */
  EncryptString(text: string, usePrivateKey: boolean): Bytes;
  /** Encrypts a text and gives encoded text. */
  EncryptStringENC(text: string, usePrivateKey: boolean): string | null;
  /** The private key as XML. */
  ExportPrivateKey(): string | null;
  /** The private key. */
  ExportPrivateKeyObj(): PrivateKey | null;
  /** The public key as XML. */
  ExportPublicKey(): string | null;
  /** The public key. */
  ExportPublicKeyObj(): PublicKey | null;
  /** Makes a new key of 512 to 8192 bits. Take at least 2048. */
  GenerateKey(numBits: number): boolean;
  /** Reads a private key: PEM, XML, JWK. */
  ImportPrivateKey(text: string): boolean;
  /** Takes a private key. */
  ImportPrivateKeyObj(key: PrivateKey): boolean;
  /** Reads a public key: PEM, XML, JWK. */
  ImportPublicKey(text: string): boolean;
  /** Takes a public key. */
  ImportPublicKeyObj(key: PublicKey): boolean;
  /** Replaces the bytes of a `BinData` by their signature without a hash, as `openssl rsautl -sign` does. */
  OpenSslSignBd(data: BinData): boolean;
  /** Signs bytes without a hash, as `openssl rsautl -sign` does. */
  OpenSslSignBytes(data: Buffer | ArrayBufferView): Bytes;
  /** Signs bytes without a hash and gives encoded text. */
  OpenSslSignBytesENC(data: Buffer | ArrayBufferView): string | null;
  /** Signs a text without a hash. */
  OpenSslSignString(text: string): Bytes;
  /** Signs a text without a hash and gives encoded text. */
  OpenSslSignStringENC(text: string): string | null;
  /** Replaces a signature without a hash by the data in it. */
  OpenSslVerifyBd(signature: BinData): boolean;
  /** The data in a signature without a hash. */
  OpenSslVerifyBytes(signature: Buffer | ArrayBufferView): Bytes;
  /** The data in a signature without a hash, which is given as encoded text. */
  OpenSslVerifyBytesENC(signature: string): Bytes;
  /** The text in a signature without a hash. */
  OpenSslVerifyString(signature: Buffer | ArrayBufferView): string | null;
  /** The text in a signature without a hash, which is given as encoded text. */
  OpenSslVerifyStringENC(signature: string): string | null;
  /** Takes the key of a certificate. */
  SetX509Cert(cert: Cert, usePrivateKey: boolean): boolean;
  /** Signs a `BinData` and puts the signature into another one. */
  SignBd(data: BinData, hashName: string, signature: BinData): boolean;
  /** The signature of bytes, with a hash such as `sha256`. */
  SignBytes(data: Buffer | ArrayBufferView, hashName: string): Bytes;
  /** The signature of bytes, as encoded text. */
  SignBytesENC(data: Buffer | ArrayBufferView, hashName: string): string | null;
  /** The signature of a hash that you have made. */
  SignHash(hash: Buffer | ArrayBufferView, hashName: string): Bytes;
  /** The signature of a hash, both as encoded text. */
  SignHashENC(hash: string, hashName: string): string | null;
  /** The signature of a text. */
  SignString(text: string, hashName: string): Bytes;
  /** The signature of a text, as encoded text. */
  SignStringENC(text: string, hashName: string): string | null;
  /** The key in a file of type `.snk`, as XML. */
  SnkToXml(path: string): string | null;
  /** Whether a signature fits a `BinData`. */
  VerifyBd(data: BinData, hashName: string, signature: BinData): boolean;
  /** Whether a signature fits bytes. */
  VerifyBytes(data: Buffer | ArrayBufferView, hashName: string, signature: Buffer | ArrayBufferView): boolean;
  /** Whether a signature fits bytes, with the signature as encoded text. */
  VerifyBytesENC(data: Buffer | ArrayBufferView, hashName: string, signature: string): boolean;
  /** Whether a signature fits a hash that you have made. */
  VerifyHash(hash: Buffer | ArrayBufferView, hashName: string, signature: Buffer | ArrayBufferView): boolean;
  /** Whether a signature fits a hash, both as encoded text. */
  VerifyHashENC(hash: string, hashName: string, signature: string): boolean;
  /** Whether a text holds a valid private key. */
  VerifyPrivateKey(text: string): boolean;
  /** Whether a signature fits a text. */
  VerifyString(text: string, hashName: string, signature: Buffer | ArrayBufferView): boolean;
  /** Whether a signature fits a text, with the signature as encoded text. */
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
  /** `DownloadRss` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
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
  readonly AccumulateBuffer: Bytes;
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
  /** Milliseconds to wait for a connection, 30000 at first. For what follows, `IdleTimeoutMs` counts. */
  ConnectTimeoutMs: number;
  /** The code of the server's last goodbye. */
  readonly DisconnectCode: number;
  /** The reason in the server's last goodbye. */
  readonly DisconnectReason: string;
  /** Remembers sizes, times and rights of remote files, so that questions need no answer of the server. */
  EnableCache: boolean;
  /** Compresses what is sent and received, as at first. It makes fast networks slower. */
  EnableCompression: boolean;
  /** The charset of remote names; empty: UTF-8. Some servers name one, which then holds as long as the connection. */
  FilenameCharset: string;
  /** The only cipher to use, such as `aes256-ctr`; empty: any. */
  ForceCipher: string;
  /** Uses version 3 of the protocol, which all servers know, as at first. */
  ForceV3: boolean;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** The kind of host key to prefer: `RSA` or `DSS`. */
  HostKeyAlg: string;
  /**
   * The fingerprint of the server's key, in the form of `Ssh.HostKeyFingerprint`. Compare it before you log in:
   * nobody else does.
   */
  readonly HostKeyFingerprint: string;
  /** How to log in to the HTTP proxy: `basic`, `digest`, `ntlm` or `negotiate`. */
  HttpProxyAuthMethod: string;
  /** The Windows domain of the proxy login, for NTLM. */
  HttpProxyDomain: string;
  /** The HTTP proxy to connect through; empty: none. It may have a port, as in `proxy:3128`. */
  HttpProxyHostname: string;
  /** The password for the HTTP proxy. */
  HttpProxyPassword: string;
  /** The port of the HTTP proxy, 80 at first. */
  HttpProxyPort: number;
  /** The login for the HTTP proxy. */
  HttpProxyUsername: string;
  /** Milliseconds without a byte after which a call gives up, 30000 at first. A download waits for 60 seconds. */
  IdleTimeoutMs: number;
  /** Listings have `.` and `..`, too. */
  IncludeDotDirs: boolean;
  /** The server's code for refusing `InitializeSftp`. */
  readonly InitializeFailCode: number;
  /** The server's words for refusing `InitializeSftp`. */
  readonly InitializeFailReason: string;
  /** Whether there is a connection, and the file transfer session hasn't ended. */
  readonly IsConnected: boolean;
  /** Keeps the steps of the protocol in `SessionLog`. */
  KeepSessionLog: boolean;
  /** The largest packet that the server may send. Set it before `InitializeSftp`. */
  MaxPacketSize: number;
  /** Whether the server wants a new password. */
  readonly PasswordChangeRequested: boolean;
  /** What `PercentDone` counts to: 100, or up to 100000 for finer steps. */
  PercentDoneScale: number;
  /**
   * Takes an IPv6 address where a name has both kinds. Once a host could only be reached by IPv4, the process tries
   * that first for all hosts.
   */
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
  /** It is only stored: small pieces always leave at once. */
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
  /** `AccumulateBytes` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  AccumulateBytesAsync(handle: string, maxBytes: number): Task;
  /** The sum of two numbers that are given as text, for offsets. */
  Add64(a: string, b: string): string | null;
  /** Logs in with a key. */
  AuthenticatePk(login: string, key: SshKey): boolean;
  /** `AuthenticatePk` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AuthenticatePkAsync(login: string, key: SshKey): Task;
  /** Logs in with a password. */
  AuthenticatePw(login: string, password: string): boolean;
  /** `AuthenticatePw` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AuthenticatePwAsync(login: string, password: string): Task;
  /** Logs in to servers that want both a password and a key. */
  AuthenticatePwPk(login: string, password: string, key: SshKey): boolean;
  /** `AuthenticatePwPk` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AuthenticatePwPkAsync(login: string, password: string, key: SshKey): Task;
  /** Logs in with `SecureString` objects. */
  AuthenticateSecPw(login: SecureString, password: SecureString): boolean;
  /** `AuthenticateSecPw` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AuthenticateSecPwAsync(login: SecureString, password: SecureString): Task;
  /** Logs in with a password and a key, from `SecureString` objects. */
  AuthenticateSecPwPk(login: SecureString, password: SecureString, key: SshKey): boolean;
  /** `AuthenticateSecPwPk` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AuthenticateSecPwPkAsync(login: SecureString, password: SecureString, key: SshKey): Task;
  /** Empties `AccumulateBuffer`. */
  ClearAccumulateBuffer(): void;
  /** Forgets what `EnableCache` has remembered. */
  ClearCache(): void;
  /** Empties `SessionLog`. */
  ClearSessionLog(): void;
  /** Closes a file or folder that `OpenFile` or `OpenDir` has opened. */
  CloseHandle(handle: string): boolean;
  /** `CloseHandle` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CloseHandleAsync(handle: string): Task;
  /** Connects to a server. Log in next. */
  Connect(hostname: string, port: number): boolean;
  /** `Connect` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ConnectAsync(hostname: string, port: number): Task;
  /** Connects to a server through another one. */
  ConnectThroughSsh(ssh: Ssh, hostname: string, port: number): boolean;
  /** `ConnectThroughSsh` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ConnectThroughSshAsync(ssh: Ssh, hostname: string, port: number): Task;
  /** Gives a remote file the times and rights of a local one. */
  CopyFileAttr(localFile: string, file: string, isHandle: boolean): boolean;
  /** `CopyFileAttr` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CopyFileAttrAsync(localFile: string, file: string, isHandle: boolean): Task;
  /** Makes a remote folder. */
  CreateDir(path: string): boolean;
  /** `CreateDir` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CreateDirAsync(path: string): Task;
  /** Closes the connection. */
  Disconnect(): void;
  /** Downloads a file and appends it to a `BinData`. */
  DownloadBd(remotePath: string, out: BinData): boolean;
  /** `DownloadBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DownloadBdAsync(remotePath: string, out: BinData): Task;
  /** Downloads an open file. */
  DownloadFile(handle: string, toFilename: string): boolean;
  /** `DownloadFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DownloadFileAsync(handle: string, toFilename: string): Task;
  /**
   * Downloads a file. The local one is replaced when all has come. What came before a failure stays beside it, as
   * `.NAME.unfinished`, for `ResumeDownloadFileByName`.
   */
  DownloadFileByName(remotePath: string, localPath: string): boolean;
  /** `DownloadFileByName` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DownloadFileByNameAsync(remotePath: string, localPath: string): Task;
  /** Downloads a text in the given charset and appends it to a `StringBuilder`. */
  DownloadSb(remotePath: string, charset: string, out: StringBuilder): boolean;
  /** `DownloadSb` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DownloadSbAsync(remotePath: string, charset: string, out: StringBuilder): Task;
  /** Whether the last read has reached the end of the open file. */
  Eof(handle: string): boolean;
  /** 0: there is no such file; 1 a file, 2 a folder, 3 a symbolic link, 4 and more another thing; -1: nobody knows. */
  FileExists(path: string, followLinks: boolean): number;
  /** `FileExists` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  FileExistsAsync(path: string, followLinks: boolean): Task;
  /** The server writes an open file to its disk. */
  Fsync(handle: string): boolean;
  /** `Fsync` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  FsyncAsync(handle: string): Task;
  /** When a file was made. With `isHandle`, `file` is what `OpenFile` has given, else a path. */
  GetFileCreateDt(file: string, followLinks: boolean, isHandle: boolean): QxDateTime | null;
  /**
   * `GetFileCreateDt` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `QxDateTime`
   * takes the result.
   */
  GetFileCreateDtAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  /** When a file was made, as text. */
  GetFileCreateTimeStr(file: string, followLinks: boolean, isHandle: boolean): string | null;
  /** `GetFileCreateTimeStr` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetFileCreateTimeStrAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  /** The group that a file belongs to. */
  GetFileGroup(file: string, followLinks: boolean, isHandle: boolean): string | null;
  /** `GetFileGroup` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetFileGroupAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  /** When a file was last read. */
  GetFileLastAccessDt(file: string, followLinks: boolean, isHandle: boolean): QxDateTime | null;
  /**
   * `GetFileLastAccessDt` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new
   * `QxDateTime` takes the result.
   */
  GetFileLastAccessDtAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  /** When a file was last read, as text. */
  GetFileLastAccessStr(file: string, followLinks: boolean, isHandle: boolean): string | null;
  /** `GetFileLastAccessStr` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetFileLastAccessStrAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  /** When a file was last changed. */
  GetFileLastModifiedDt(file: string, followLinks: boolean, isHandle: boolean): QxDateTime | null;
  /**
   * `GetFileLastModifiedDt` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new
   * `QxDateTime` takes the result.
   */
  GetFileLastModifiedDtAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  /** When a file was last changed, as text. */
  GetFileLastModifiedStr(file: string, followLinks: boolean, isHandle: boolean): string | null;
  /** `GetFileLastModifiedStr` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetFileLastModifiedStrAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  /** The owner of a file. */
  GetFileOwner(file: string, followLinks: boolean, isHandle: boolean): string | null;
  /** `GetFileOwner` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  GetFileOwnerAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  /** The access rights of a file. Mostly the number holds the type, too: `& 0o777` leaves the rights. */
  GetFilePermissions(file: string, followLinks: boolean, isHandle: boolean): number;
  /** `GetFilePermissions` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  GetFilePermissionsAsync(file: string, followLinks: boolean, isHandle: boolean): Task;
  /** The size of a file, right only below 2 GB; -1 when there is none. */
  GetFileSize32(file: string, followLinks: boolean, isHandle: boolean): number;
  /** The size of a file; -1 when there is none. */
  GetFileSize64(file: string, followLinks: boolean, isHandle: boolean): number;
  /** The size of a file, as text. */
  GetFileSizeStr(file: string, followLinks: boolean, isHandle: boolean): string | null;
  /** Gives a remote file a second name. */
  HardLink(oldPath: string, newPath: string): boolean;
  /** `HardLink` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  HardLinkAsync(oldPath: string, newPath: string): Task;
  /** Begins the file transfer session, after the login. */
  InitializeSftp(): boolean;
  /** `InitializeSftp` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  InitializeSftpAsync(): Task;
  /** Whether the last read from the open file failed. */
  LastReadFailed(handle: string): boolean;
  /** How many bytes the last read from the open file has brought. */
  LastReadNumBytes(handle: string): number;
  /** Opens a remote folder and gives a handle for `ReadDir`. */
  OpenDir(path: string): string | null;
  /** `OpenDir` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  OpenDirAsync(path: string): Task;
  /**
   * Opens a remote file and gives a handle. `access`: `readOnly`, `writeOnly` or `readWrite`. `createDisposition`:
   * `openExisting`, `createNew`, `createTruncate`, `openOrCreate` or `truncateExisting`.
   */
  OpenFile(path: string, access: string, createDisposition: string): string | null;
  /** `OpenFile` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  OpenFileAsync(path: string, access: string, createDisposition: string): Task;
  /** The entries of an open folder. */
  ReadDir(handle: string): SFtpDir | null;
  /**
   * `ReadDir` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `SFtpDir` takes the
   * result.
   */
  ReadDirAsync(handle: string): Task;
  /** Reads from an open file and appends the bytes to a `BinData`. */
  ReadFileBd(handle: string, numBytes: number, out: BinData): boolean;
  /** `ReadFileBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ReadFileBdAsync(handle: string, numBytes: number, out: BinData): Task;
  /** Reads the next bytes of an open file. */
  ReadFileBytes(handle: string, numBytes: number): Bytes;
  /** `ReadFileBytes` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  ReadFileBytesAsync(handle: string, numBytes: number): Task;
  /** Reads bytes of an open file from an offset on. */
  ReadFileBytes32(handle: string, offset: number, numBytes: number): Bytes;
  /** Reads bytes of an open file from an offset on. */
  ReadFileBytes64(handle: string, offset: number, numBytes: number): Bytes;
  /** Reads bytes of an open file from an offset on, which is given as text. */
  ReadFileBytes64s(handle: string, offset: string, numBytes: number): Bytes;
  /** Reads the next bytes of an open file as text. */
  ReadFileText(handle: string, numBytes: number, charset: string): string | null;
  /** `ReadFileText` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  ReadFileTextAsync(handle: string, numBytes: number, charset: string): Task;
  /** Reads text of an open file from an offset on. */
  ReadFileText32(handle: string, offset: number, numBytes: number, charset: string): string | null;
  /** Reads text of an open file from an offset on. */
  ReadFileText64(handle: string, offset: number, numBytes: number, charset: string): string | null;
  /** Reads text of an open file from an offset on, which is given as text. */
  ReadFileText64s(handle: string, offset: string, numBytes: number, charset: string): string | null;
  /** Where a symbolic link points to. */
  ReadLink(path: string): string | null;
  /** `ReadLink` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  ReadLinkAsync(path: string): Task;
  /** The absolute path of a remote file. `composePath` is mostly empty. */
  RealPath(originalPath: string, composePath: string): string | null;
  /** `RealPath` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  RealPathAsync(originalPath: string, composePath: string): Task;
  /** Removes an empty remote folder. */
  RemoveDir(path: string): boolean;
  /** `RemoveDir` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  RemoveDirAsync(path: string): Task;
  /** Deletes a remote file. */
  RemoveFile(path: string): boolean;
  /** `RemoveFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  RemoveFileAsync(path: string): Task;
  /** Renames or moves a remote file or folder. */
  RenameFileOrDir(oldPath: string, newPath: string): boolean;
  /** `RenameFileOrDir` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  RenameFileOrDirAsync(oldPath: string, newPath: string): Task;
  /**
   * Goes on where a download broke off, or downloads what a local file still lacks. If that is the beginning of
   * another file, it is replaced.
   */
  ResumeDownloadFileByName(remotePath: string, localPath: string): boolean;
  /** `ResumeDownloadFileByName` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ResumeDownloadFileByNameAsync(remotePath: string, localPath: string): Task;
  /** Uploads what a remote file still lacks. If that is the beginning of another file, it is replaced. */
  ResumeUploadFileByName(remotePath: string, localPath: string): boolean;
  /** `ResumeUploadFileByName` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ResumeUploadFileByNameAsync(remotePath: string, localPath: string): Task;
  /** Sends a packet without meaning, so that the connection stays open. */
  SendIgnore(): boolean;
  /** `SendIgnore` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendIgnoreAsync(): Task;
  /** Sets when a file was made. */
  SetCreateDt(file: string, isHandle: boolean, date: QxDateTime): boolean;
  /** `SetCreateDt` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SetCreateDtAsync(file: string, isHandle: boolean, date: QxDateTime): Task;
  /** Sets when a file was made, with a date as text. */
  SetCreateTimeStr(file: string, isHandle: boolean, date: string): boolean;
  /** `SetCreateTimeStr` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SetCreateTimeStrAsync(file: string, isHandle: boolean, date: string): Task;
  /** Sets when a file was last read. */
  SetLastAccessDt(file: string, isHandle: boolean, date: QxDateTime): boolean;
  /** `SetLastAccessDt` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SetLastAccessDtAsync(file: string, isHandle: boolean, date: QxDateTime): Task;
  /** Sets when a file was last read, with a date as text. */
  SetLastAccessTimeStr(file: string, isHandle: boolean, date: string): boolean;
  /** `SetLastAccessTimeStr` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SetLastAccessTimeStrAsync(file: string, isHandle: boolean, date: string): Task;
  /** Sets when a file was last changed. */
  SetLastModifiedDt(file: string, isHandle: boolean, date: QxDateTime): boolean;
  /** `SetLastModifiedDt` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SetLastModifiedDtAsync(file: string, isHandle: boolean, date: QxDateTime): Task;
  /** Sets when a file was last changed, with a date as text. */
  SetLastModifiedTimeStr(file: string, isHandle: boolean, date: string): boolean;
  /** `SetLastModifiedTimeStr` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SetLastModifiedTimeStrAsync(file: string, isHandle: boolean, date: string): Task;
  /** Gives a file another owner and group. Most servers want their numbers. */
  SetOwnerAndGroup(file: string, isHandle: boolean, owner: string, group: string): boolean;
  /** `SetOwnerAndGroup` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SetOwnerAndGroupAsync(file: string, isHandle: boolean, owner: string, group: string): Task;
  /** Sets the access rights of a file, such as `0o644`. */
  SetPermissions(file: string, isHandle: boolean, permissions: number): boolean;
  /** `SetPermissions` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SetPermissionsAsync(file: string, isHandle: boolean, permissions: number): Task;
  /** Makes a symbolic link `newPath` that points to `oldPath`. */
  SymLink(oldPath: string, newPath: string): boolean;
  /** `SymLink` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SymLinkAsync(oldPath: string, newPath: string): Task;
  /**
   * Downloads what a local folder lacks. Mode 0 all, 1 missing, 2 missing and newer, 3 newer that exist, 5 missing
   * or of other size, 6 missing, newer or of other size, 99 deletes remote files that are not here.
   */
  SyncTreeDownload(remoteRoot: string, localRoot: string, mode: number, recurse: boolean): boolean;
  /** `SyncTreeDownload` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SyncTreeDownloadAsync(remoteRoot: string, localRoot: string, mode: number, recurse: boolean): Task;
  /**
   * Uploads what a remote folder lacks. Mode 0 all, 1 missing, 2 missing and newer, 3 newer that exist, 4 missing
   * or of other size, 5 missing, newer or of other size.
   */
  SyncTreeUpload(localRoot: string, remoteRoot: string, mode: number, recurse: boolean): boolean;
  /** `SyncTreeUpload` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SyncTreeUploadAsync(localRoot: string, remoteRoot: string, mode: number, recurse: boolean): Task;
  /** Uploads the bytes of a `BinData`. */
  UploadBd(data: BinData, remotePath: string): boolean;
  /** `UploadBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  UploadBdAsync(data: BinData, remotePath: string): Task;
  /** Uploads a local file into an open one. */
  UploadFile(handle: string, fromFilename: string): boolean;
  /** `UploadFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  UploadFileAsync(handle: string, fromFilename: string): Task;
  /** Uploads a file. */
  UploadFileByName(remotePath: string, localPath: string): boolean;
  /** `UploadFileByName` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  UploadFileByNameAsync(remotePath: string, localPath: string): Task;
  /** Uploads the text of a `StringBuilder` in the given charset. */
  UploadSb(text: StringBuilder, remotePath: string, charset: string, includeBom: boolean): boolean;
  /** `UploadSb` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  UploadSbAsync(text: StringBuilder, remotePath: string, charset: string, includeBom: boolean): Task;
  /** The same as `WriteFileBytes`, with the bytes of a `BinData`. */
  WriteFileBd(handle: string, data: BinData): boolean;
  /** `WriteFileBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  WriteFileBdAsync(handle: string, data: BinData): Task;
  /** Writes bytes to an open file, behind what was written last. At first that is the end of the file. */
  WriteFileBytes(handle: string, data: Buffer | ArrayBufferView): boolean;
  /** `WriteFileBytes` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  WriteFileBytesAsync(handle: string, data: Buffer | ArrayBufferView): Task;
  /** Writes bytes to an open file, from an offset on. */
  WriteFileBytes32(handle: string, offset: number, data: Buffer | ArrayBufferView): boolean;
  /** Writes bytes to an open file, from an offset on. */
  WriteFileBytes64(handle: string, offset: number, data: Buffer | ArrayBufferView): boolean;
  /** Writes bytes to an open file, from an offset on that is given as text. */
  WriteFileBytes64s(handle: string, offset: string, data: Buffer | ArrayBufferView): boolean;
  /** The same as `WriteFileBytes`, with text. */
  WriteFileText(handle: string, charset: string, text: string): boolean;
  /** `WriteFileText` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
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
  /** Takes over the object that a finished task has made. Whether there is one, `TaskSuccess` of the task tells. */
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
  /** Its group; empty with most servers, which tell only the number: see `Gid`. */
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
  /** Its owner; empty with most servers, which tell only the number: see `Uid`. */
  readonly Owner: string;
  /** The access rights. Mostly the number holds the type, too: `& 0o777` leaves the rights. */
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

/**
 * Copies files and folders over SSH, on a connected and logged-in `Ssh` object: see `UseSsh`. Remote paths without
 * a `/` in front begin in the home folder of the login, and so does `~/`.
 */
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
  /**
   * The access rights of uploaded files, such as `0644`; empty: those that they have here, or those of the file
   * that is replaced.
   */
  UnixPermOverride: string;
  /** Downloads a file and appends it to a `BinData`. */
  DownloadBd(remotePath: string, out: BinData): boolean;
  /** `DownloadBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DownloadBdAsync(remotePath: string, out: BinData): Task;
  /** Downloads a file. */
  DownloadBinary(remotePath: string): Bytes;
  /** `DownloadBinary` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  DownloadBinaryAsync(remotePath: string): Task;
  /** Downloads a file as encoded text. */
  DownloadBinaryEncoded(remotePath: string, encoding: string): string | null;
  /** `DownloadBinaryEncoded` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  DownloadBinaryEncodedAsync(remotePath: string, encoding: string): Task;
  /** Downloads a file to a local one. */
  DownloadFile(remotePath: string, localPath: string): boolean;
  /** `DownloadFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  DownloadFileAsync(remotePath: string, localPath: string): Task;
  /** Downloads a text in the given charset. */
  DownloadString(remotePath: string, charset: string): string | null;
  /** `DownloadString` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  DownloadStringAsync(remotePath: string, charset: string): Task;
  /**
   * Downloads what a local folder lacks. Mode 0 all, 1 missing, 2 missing and newer, 3 newer that exist, 5 missing
   * or of other size, 6 missing, newer or of other size.
   */
  SyncTreeDownload(remoteRoot: string, localRoot: string, mode: number, recurse: boolean): boolean;
  /** `SyncTreeDownload` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SyncTreeDownloadAsync(remoteRoot: string, localRoot: string, mode: number, recurse: boolean): Task;
  /**
   * Uploads what a remote folder lacks. Mode 0 all, 1 missing, 2 missing and newer, 3 newer that exist, 4 missing
   * or of other size, 5 missing, newer or of other size.
   */
  SyncTreeUpload(localRoot: string, remoteRoot: string, mode: number, recurse: boolean): boolean;
  /** `SyncTreeUpload` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SyncTreeUploadAsync(localRoot: string, remoteRoot: string, mode: number, recurse: boolean): Task;
  /** Uploads the bytes of a `BinData`. */
  UploadBd(remotePath: string, data: BinData): boolean;
  /** `UploadBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  UploadBdAsync(remotePath: string, data: BinData): Task;
  /** Uploads bytes. */
  UploadBinary(remotePath: string, data: Buffer | ArrayBufferView): boolean;
  /** `UploadBinary` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  UploadBinaryAsync(remotePath: string, data: Buffer | ArrayBufferView): Task;
  /** Decodes a text and uploads its bytes. */
  UploadBinaryEncoded(remotePath: string, encoded: string, encoding: string): boolean;
  /** `UploadBinaryEncoded` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  UploadBinaryEncodedAsync(remotePath: string, encoded: string, encoding: string): Task;
  /** Uploads a local file. */
  UploadFile(localPath: string, remotePath: string): boolean;
  /** `UploadFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  UploadFileAsync(localPath: string, remotePath: string): Task;
  /** Uploads a text in the given charset. */
  UploadString(remotePath: string, text: string, charset: string): boolean;
  /** `UploadString` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  UploadStringAsync(remotePath: string, text: string, charset: string): Task;
  /** The `Ssh` object that is connected and logged in. */
  UseSsh(ssh: Ssh): boolean;
}

/** A text, such as a password, that is kept encrypted in memory. */
export class SecureString extends TolvaneObject {
  /** Keeps a hash of the text, such as `sha256`, for `VerifyHash`; empty: none. */
  MaintainHash: string;
  /** The text can't be appended to any more. */
  ReadOnly: boolean;
  /** The text in the clear. */
  Access(): string | null;
  /** Appends a text. */
  Append(text: string): boolean;
  /** Appends the text of a `StringBuilder`. */
  AppendSb(text: StringBuilder): boolean;
  /** Appends the text of another one. */
  AppendSecure(text: SecureString): boolean;
  /** The hash of the text as encoded text: see `MaintainHash`. */
  HashVal(encoding: string): string | null;
  /** Reads a file in the given charset, in place of the text. */
  LoadFile(path: string, charset: string): boolean;
  /** Whether another one has the same text. */
  SecStrEquals(other: SecureString): boolean;
  /** Whether the text has this hash: see `MaintainHash`. */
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
 * - A receive waits for hours unless `MaxReadIdleMs` is set, and a send unless `MaxSendIdleMs` is.
 * - While a task receives, the script may send, and `Close` ends the receive. A second receive fails at once.
 * - Begin TLS (`ConvertToSsl`) only after the other side has agreed to it: what came before that in the clear is
 *   dropped.
 * - `AcceptNextConnection` with TLS serves one client at a time, and a silent one keeps it for the whole wait.
 *   Accept without TLS, and call `InitSslServer` and `ConvertToSsl` on each new socket in a task of its own.
 */
export class Socket extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /**
   * Why the last accept failed: 5 time-out, 6 aborted, 12 another accept is waiting, 20 nobody listens; 0: it did
   * not.
   */
  readonly AcceptFailReason: number;
  /** The most bytes to receive in a second; 0: no limit. */
  BandwidthThrottleDown: number;
  /** The most bytes to send in a second; 0: no limit. */
  BandwidthThrottleUp: number;
  /**
   * The byte order of `SendCount` and `ReceiveCount`, where it means the opposite. Both sides must have the same
   * value.
   */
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
  /**
   * Turn it on to send HTTP requests without TLS to the proxy itself: such connections are then made directly. Off,
   * as at first, all of them have a tunnel through the proxy.
   */
  HttpProxyForHttp: boolean;
  /** The HTTP proxy to connect through; empty: none. It may have a port, as in `proxy:3128`. */
  HttpProxyHostname: string;
  /** The password for the HTTP proxy. */
  HttpProxyPassword: string;
  /** The port of the HTTP proxy, 80 at first. */
  HttpProxyPort: number;
  /** The login for the HTTP proxy. */
  HttpProxyUsername: string;
  /** Whether there is a connection. After the peer has closed it, lines that came before can still be received. */
  readonly IsConnected: boolean;
  /** The system asks a silent peer from time to time whether it is still there, as at first. */
  KeepAlive: boolean;
  /** Keeps all that is sent and received in `SessionLog`. */
  KeepSessionLog: boolean;
  /** The opposite of `LastMethodSuccess`. */
  readonly LastMethodFailed: boolean;
  /**
   * Takes an IPv6 address where a name has both kinds. Once a host could only be reached by IPv4, the process tries
   * that first for all hosts.
   */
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
  /**
   * Takes an IPv6 address where a name has both kinds. Once a host could only be reached by IPv4, the process tries
   * that first for all hosts.
   */
  PreferIpv6: boolean;
  /** Bytes received since the connection was made. */
  ReceivedCount: number;
  /** What `ReceiveByte`, `ReceiveInt16` and `ReceiveInt32` have received. */
  ReceivedInt: number;
  /**
   * Why the last receive failed: 2 no connection, 5 time-out, 6 aborted, 7 reset by the peer, 10 closed by the
   * peer, 12 another receive is waiting; 0: it did not. Some servers don't end TLS before they close, so 10 doesn't
   * prove that nobody has cut off the rest.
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
  /** Lets a server take a port that was in use a moment ago, as at first. */
  SoReuseAddr: boolean;
  /** The size of the system's send buffer in bytes. Better leave it to the system, unless you have measured. */
  SoSndBuf: number;
  /** Whether the connection uses TLS. Of a server: whether those of its clients will. */
  Ssl: boolean;
  /**
   * Names of the cipher suites to offer, with commas between; `best-practices` leaves out the weak ones. Empty:
   * all.
   */
  SslAllowedCiphers: string;
  /**
   * The versions of TLS to use, such as `TLS 1.1` or `TLS 1.2 or higher`, which is also what an unknown name means;
   * `default`: all.
   */
  SslProtocol: string;
  /** The charset of texts that are sent and received. */
  StringCharset: string;
  /** It is only stored: small pieces always leave at once. */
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
  /**
   * Waits for a client and gives its socket, whose limits and charset are those of a new one. `Close` ends that.
   * With TLS a silent client holds up others: `ConvertToSsl`.
   */
  AcceptNextConnection(maxWaitMs: number): Socket | null;
  /**
   * `AcceptNextConnection` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new
   * `Socket` takes the result.
   */
  AcceptNextConnectionAsync(maxWaitMs: number): Task;
  /**
   * Names an authority whose client certificates the server accepts: a root, as `SubjectDN` of its certificate
   * tells it. From then on clients need one.
   */
  AddSslAcceptableClientCaDn(name: string): boolean;
  /** Listens on a port; 0: any that is free, see `ListenPort`. */
  BindAndListen(port: number, backlog: number): boolean;
  /** `BindAndListen` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  BindAndListenAsync(port: number, backlog: number): Task;
  /** Listens on the first free port of a range, and gives it, or -1. */
  BindAndListenPortRange(firstPort: number, lastPort: number, backlog: number): number;
  /** `BindAndListenPortRange` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  BindAndListenPortRangeAsync(firstPort: number, lastPort: number, backlog: number): Task;
  /** The text of a GET request. Nothing is sent. */
  BuildHttpGetRequest(url: string): string | null;
  /** 1 when something can be sent at once, 0 when not within that time, -1 without a connection. */
  CheckWriteable(maxWaitMs: number): number;
  /** `CheckWriteable` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  CheckWriteableAsync(maxWaitMs: number): Task;
  /** Empties `SessionLog`. */
  ClearSessionLog(): void;
  /** Another object for the same connection. */
  CloneSocket(): Socket | null;
  /** Closes the connection, and ends the calls that wait on it. */
  Close(maxWaitMs: number): boolean;
  /** `Close` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CloseAsync(maxWaitMs: number): Task;
  /** Connects to a host; `maxWaitMs` 0 leaves the limit to the system. */
  Connect(host: string, port: number, tls: boolean, maxWaitMs: number): boolean;
  /** `Connect` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ConnectAsync(host: string, port: number, tls: boolean, maxWaitMs: number): Task;
  /** Ends TLS and goes on in the clear. */
  ConvertFromSsl(): boolean;
  /** `ConvertFromSsl` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ConvertFromSslAsync(): Task;
  /** Begins TLS on the connection. An accepted one becomes the server, after `InitSslServer`. */
  ConvertToSsl(): boolean;
  /** `ConvertToSsl` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ConvertToSslAsync(): Task;
  /** Forgets the addresses of hosts: the next connect asks again. */
  DnsCacheClear(): void;
  /** The address of a host. */
  DnsLookup(host: string, maxWaitMs: number): string | null;
  /** `DnsLookup` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  DnsLookupAsync(host: string, maxWaitMs: number): Task;
  /** The certificate of this end, if it is the server. */
  GetMyCert(): Cert | null;
  /** A certificate that the client has shown, by its index. */
  GetReceivedClientCert(index: number): Cert | null;
  /** The name of an authority that the server accepts, by its index. */
  GetSslAcceptableClientCaDn(index: number): string | null;
  /** The certificate that the server has shown. */
  GetSslServerCert(): Cert | null;
  /** The certificate, with its private key, for the connections that will be accepted. */
  InitSslServer(cert: Cert): boolean;
  /** Takes over the object that a finished task has made. Whether there is one, `TaskSuccess` of the task tells. */
  LoadTaskResult(task: Task): void;
  /** Whether there is something to receive. It does not wait. */
  PollDataAvailable(): boolean;
  /** `PollDataAvailable` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  PollDataAvailableAsync(): Task;
  /** Waits for bytes and appends them to a `BinData`. */
  ReceiveBd(out: BinData): boolean;
  /** `ReceiveBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ReceiveBdAsync(out: BinData): Task;
  /** Waits for so many bytes and appends them to a `BinData`. */
  ReceiveBdN(n: number, out: BinData): boolean;
  /** `ReceiveBdN` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ReceiveBdNAsync(n: number, out: BinData): Task;
  /** Waits for a byte: see `ReceivedInt`. */
  ReceiveByte(isUnsigned: boolean): boolean;
  /** `ReceiveByte` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ReceiveByteAsync(isUnsigned: boolean): Task;
  /** Waits for bytes and gives those that are there. */
  ReceiveBytes(): Bytes;
  /** `ReceiveBytes` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  ReceiveBytesAsync(): Task;
  /** The same as `ReceiveBytes`, as encoded text. */
  ReceiveBytesENC(encoding: string): string | null;
  /** `ReceiveBytesENC` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  ReceiveBytesENCAsync(encoding: string): Task;
  /** Waits for so many bytes. */
  ReceiveBytesN(n: number): Bytes;
  /** `ReceiveBytesN` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  ReceiveBytesNAsync(n: number): Task;
  /** Waits for bytes and appends them to a file. */
  ReceiveBytesToFile(path: string): boolean;
  /** `ReceiveBytesToFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ReceiveBytesToFileAsync(path: string): Task;
  /** Receives a number of 4 bytes, as `SendCount` sends it; -1 when it fails. */
  ReceiveCount(): number;
  /** `ReceiveCount` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  ReceiveCountAsync(): Task;
  /** Waits for a number of 2 bytes: see `ReceivedInt`. */
  ReceiveInt16(bigEndian: boolean, isUnsigned: boolean): boolean;
  /** `ReceiveInt16` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ReceiveInt16Async(bigEndian: boolean, isUnsigned: boolean): Task;
  /** Waits for a number of 4 bytes: see `ReceivedInt`. */
  ReceiveInt32(bigEndian: boolean): boolean;
  /** `ReceiveInt32` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ReceiveInt32Async(bigEndian: boolean): Task;
  /** Waits for so many bytes and gives them as encoded text. */
  ReceiveNBytesENC(n: number, encoding: string): string | null;
  /** `ReceiveNBytesENC` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  ReceiveNBytesENCAsync(n: number, encoding: string): Task;
  /** Waits for a text and appends it to a `StringBuilder`. */
  ReceiveSb(out: StringBuilder): boolean;
  /** `ReceiveSb` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ReceiveSbAsync(out: StringBuilder): Task;
  /** Waits for a text and gives what is there. */
  ReceiveString(): string | null;
  /** `ReceiveString` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  ReceiveStringAsync(): Task;
  /** The same as `ReceiveString`, with at most so many bytes. */
  ReceiveStringMaxN(maxBytes: number): string | null;
  /** `ReceiveStringMaxN` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  ReceiveStringMaxNAsync(maxBytes: number): Task;
  /** Receives text up to a byte, and drops that byte. */
  ReceiveStringUntilByte(last: number): string | null;
  /** `ReceiveStringUntilByte` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  ReceiveStringUntilByteAsync(last: number): Task;
  /** Receives a line, with its CR LF. */
  ReceiveToCRLF(): string | null;
  /** `ReceiveToCRLF` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  ReceiveToCRLFAsync(): Task;
  /** Receives bytes up to a byte, and that byte, too. */
  ReceiveUntilByte(last: number): Bytes;
  /** `ReceiveUntilByte` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  ReceiveUntilByteAsync(last: number): Task;
  /** Receives bytes up to a byte, with it, and appends them to a `BinData`. */
  ReceiveUntilByteBd(last: number, out: BinData): boolean;
  /** `ReceiveUntilByteBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ReceiveUntilByteBdAsync(last: number, out: BinData): Task;
  /** Receives text up to and with the given one. */
  ReceiveUntilMatch(match: string): string | null;
  /** `ReceiveUntilMatch` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  ReceiveUntilMatchAsync(match: string): Task;
  /** Waits until sockets of the set have something to receive. Gives their number, or -1. */
  SelectForReading(timeoutMs: number): number;
  /** `SelectForReading` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  SelectForReadingAsync(timeoutMs: number): Task;
  /** Waits until something can be sent on sockets of the set. Gives their number, or -1. */
  SelectForWriting(timeoutMs: number): number;
  /** `SelectForWriting` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  SelectForWritingAsync(timeoutMs: number): Task;
  /** Sends so many bytes of a `BinData` from an offset on; `n` 0: all. */
  SendBd(data: BinData, offset: number, n: number): boolean;
  /** `SendBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendBdAsync(data: BinData, offset: number, n: number): Task;
  /** Sends one byte. */
  SendByte(value: number): boolean;
  /** `SendByte` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendByteAsync(value: number): Task;
  /** Sends bytes. */
  SendBytes(data: Buffer | ArrayBufferView): boolean;
  /** `SendBytes` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendBytesAsync(data: Buffer | ArrayBufferView): Task;
  /** Decodes a text and sends its bytes. */
  SendBytesENC(encoded: string, encoding: string): boolean;
  /** `SendBytesENC` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendBytesENCAsync(encoded: string, encoding: string): Task;
  /** Sends a number in 4 bytes: see `BigEndian`. */
  SendCount(count: number): boolean;
  /** `SendCount` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendCountAsync(count: number): Task;
  /** Sends a number in 2 bytes. */
  SendInt16(value: number, bigEndian: boolean): boolean;
  /** `SendInt16` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendInt16Async(value: number, bigEndian: boolean): Task;
  /** Sends a number in 4 bytes. */
  SendInt32(value: number, bigEndian: boolean): boolean;
  /** `SendInt32` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendInt32Async(value: number, bigEndian: boolean): Task;
  /** Sends the text of a `StringBuilder`, in `StringCharset`. */
  SendSb(text: StringBuilder): boolean;
  /** `SendSb` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendSbAsync(text: StringBuilder): Task;
  /** Sends a text, in `StringCharset`. */
  SendString(text: string): boolean;
  /** `SendString` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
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
  /** `SshAuthenticatePk` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SshAuthenticatePkAsync(login: string, key: SshKey): Task;
  /** Logs in to the SSH server of the tunnel with a password. */
  SshAuthenticatePw(login: string, password: string): boolean;
  /** `SshAuthenticatePw` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SshAuthenticatePwAsync(login: string, password: string): Task;
  /** Closes the connection to the SSH server. */
  SshCloseTunnel(): boolean;
  /** `SshCloseTunnel` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SshCloseTunnelAsync(): Task;
  /** A socket that the SSH server connects to a host. */
  SshOpenChannel(host: string, port: number, tls: boolean, maxWaitMs: number): Socket | null;
  /**
   * `SshOpenChannel` as a task, which only `Run` starts, not `await`. `LoadTaskResult(task)` of a new `Socket`
   * takes the result.
   */
  SshOpenChannelAsync(host: string, port: number, tls: boolean, maxWaitMs: number): Task;
  /** Connects to an SSH server, through which later connections go. Log in next. */
  SshOpenTunnel(host: string, port: number): boolean;
  /** `SshOpenTunnel` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SshOpenTunnelAsync(host: string, port: number): Task;
  /** Starts the clock of `ElapsedSeconds`. */
  StartTiming(): void;
  /** Takes over the connection of another socket, which is left without. */
  TakeConnection(socket: Socket): boolean;
  /** The connection of another socket becomes a member of this set. */
  TakeSocket(socket: Socket): boolean;
  /** Makes new keys for the connection. */
  TlsRenegotiate(): boolean;
  /** `TlsRenegotiate` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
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
  /** Seconds to wait for a connection. For what follows, TLS included, the time-out for reading counts. */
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
  /** The description in the head of the last page. */
  readonly LastHtmlDescription: string;
  /** The keywords in the head of the last page. */
  readonly LastHtmlKeywords: string;
  /** The title of the last page. */
  readonly LastHtmlTitle: string;
  /** When the last page was changed, as the server says. */
  readonly LastModDateStr: string;
  /** The URL of the page that was fetched last. */
  readonly LastUrl: string;
  /**
   * The most bytes that a response may have; 0: no limit. Even then, a compressed one that takes more than 256 MB
   * of memory is refused once it has grown to 100 times its size.
   */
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
  /**
   * Takes an IPv6 address where a name has both kinds. Once a host could only be reached by IPv4, the process tries
   * that first for all hosts.
   */
  PreferIpv6: boolean;
  /** The HTTP proxy's host name; empty: none. */
  ProxyDomain: string;
  /** The login for the HTTP proxy. */
  ProxyLogin: string;
  /** The password for the HTTP proxy. */
  ProxyPassword: string;
  /** The port of the HTTP proxy, 80 at first. */
  ProxyPort: number;
  /** Seconds without a byte from the server after which a call gives up. */
  ReadTimeout: number;
  /** Puts responses into the cache, but for those to requests with a login. It needs a cache root. */
  UpdateCache: boolean;
  /** What the client calls itself: a Firefox browser, if you set nothing. */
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
  /** `CrawlNext` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CrawlNextAsync(): Task;
  /** The `robots.txt` of the host, with its rules for programs such as this one. */
  FetchRobotsText(): string | null;
  /** `FetchRobotsText` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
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
  /** Begins with a page, or with a host, whose first page you then give to `AddUnspidered`. */
  Initialize(domainOrUrl: string): void;
  /** Fetches the last page once more. */
  RecrawlLast(): boolean;
  /** `RecrawlLast` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  RecrawlLastAsync(): Task;
  /** Takes a page out of the queue. */
  SkipUnspidered(index: number): void;
  /** Waits that many milliseconds and blocks the script meanwhile. */
  SleepMs(ms: number): void;
}

/**
 * Commands and shells on a server over SSH, and tunnels for other classes. `QuickCommand` runs a command; the
 * `Channel...` methods do it step by step.
 * - `Connect` ends before any login: compare `HostKeyFingerprint` with the one you know first. There is no list of
 *   known hosts.
 * - `ChannelRead` and its like take data in, and `GetReceivedText` and its like give it to you. Once the server has
 *   closed a channel and you have taken all, the channel leaves the list; its exit status can be asked for until
 *   `ChannelRelease`.
 * - Tasks can wait on many channels of one object at once. `Connect`, `Disconnect` and `AbortCurrent` end all of
 *   its waits.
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
  /** Milliseconds to wait for a connection, 30000 at first. For what follows, `IdleTimeoutMs` counts. */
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
  /**
   * The fingerprint of the server's key. Compare it before you log in: nobody else does. `ssh-rsa 3072 85:40:...`
   * has the MD5 that `ssh-keygen -l -E md5` shows on the server. For `ssh-ed25519` it is another one, of the last
   * 32 bytes of the public key.
   */
  readonly HostKeyFingerprint: string;
  /** How to log in to the HTTP proxy: `basic`, `digest`, `ntlm` or `negotiate`. */
  HttpProxyAuthMethod: string;
  /** The Windows domain of the proxy login, for NTLM. */
  HttpProxyDomain: string;
  /** The HTTP proxy to connect through; empty: none. It may have a port, as in `proxy:3128`. */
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
  /**
   * The largest packet that the server may send. Until you set it, servers may send 32768 bytes at once, since
   * small packets are slow.
   */
  MaxPacketSize: number;
  /** The number of channels. */
  readonly NumOpenChannels: number;
  /** Whether the server wants a new password. */
  readonly PasswordChangeRequested: boolean;
  /**
   * Takes an IPv6 address where a name has both kinds. Once a host could only be reached by IPv4, the process tries
   * that first for all hosts.
   */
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
  /** It is only stored: small pieces always leave at once. */
  TcpNoDelay: boolean;
  /** Keywords that change rare details of this object; empty at first. */
  UncommonOptions: string;
  /** What the server says before the login. */
  UserAuthBanner: string;
  /** Logs in with a key. */
  AuthenticatePk(login: string, key: SshKey): boolean;
  /** `AuthenticatePk` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AuthenticatePkAsync(login: string, key: SshKey): Task;
  /** Logs in with a password. */
  AuthenticatePw(login: string, password: string): boolean;
  /** `AuthenticatePw` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AuthenticatePwAsync(login: string, password: string): Task;
  /** Logs in to servers that want both a password and a key. */
  AuthenticatePwPk(login: string, password: string, key: SshKey): boolean;
  /** `AuthenticatePwPk` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AuthenticatePwPkAsync(login: string, password: string, key: SshKey): Task;
  /** Logs in with `SecureString` objects. */
  AuthenticateSecPw(login: SecureString, password: SecureString): boolean;
  /** `AuthenticateSecPw` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AuthenticateSecPwAsync(login: SecureString, password: SecureString): Task;
  /** Logs in with a password and a key, from `SecureString` objects. */
  AuthenticateSecPwPk(login: SecureString, password: SecureString, key: SshKey): boolean;
  /** `AuthenticateSecPwPk` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AuthenticateSecPwPkAsync(login: SecureString, password: SecureString, key: SshKey): Task;
  /** Whether a channel is in the list. */
  ChannelIsOpen(channel: number): boolean;
  /** How many bytes a channel has for you. It waits up to so many milliseconds for some; then -2, or 0 at the end. */
  ChannelPoll(channel: number, maxWaitMs: number): number;
  /** `ChannelPoll` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  ChannelPollAsync(channel: number, maxWaitMs: number): Task;
  /** Waits for data and gives the number of bytes; 0: the end; -1: failure. `GetReceivedText` gives them to you. */
  ChannelRead(channel: number): number;
  /** `ChannelRead` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  ChannelReadAsync(channel: number): Task;
  /** Reads until nothing comes for so many milliseconds, and gives the number of bytes; -2: nothing came. */
  ChannelReadAndPoll(channel: number, pollMs: number): number;
  /** `ChannelReadAndPoll` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  ChannelReadAndPollAsync(channel: number, pollMs: number): Task;
  /** The same as `ChannelReadAndPoll`, but stops after so many bytes. */
  ChannelReadAndPoll2(channel: number, pollMs: number, maxBytes: number): number;
  /** `ChannelReadAndPoll2` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  ChannelReadAndPoll2Async(channel: number, pollMs: number, maxBytes: number): Task;
  /** Whether the server has closed the channel. */
  ChannelReceivedClose(channel: number): boolean;
  /** Whether the server has said that no more data comes. */
  ChannelReceivedEof(channel: number): boolean;
  /** Whether the command has ended with a status. */
  ChannelReceivedExitStatus(channel: number): boolean;
  /** Reads until the server closes the channel. */
  ChannelReceiveToClose(channel: number): boolean;
  /** `ChannelReceiveToClose` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ChannelReceiveToCloseAsync(channel: number): Task;
  /** Reads until a text has come, which stays there: take it with `GetReceivedTextS`. */
  ChannelReceiveUntilMatch(channel: number, text: string, charset: string, caseSensitive: boolean): boolean;
  /** `ChannelReceiveUntilMatch` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ChannelReceiveUntilMatchAsync(channel: number, text: string, charset: string, caseSensitive: boolean): Task;
  /** Reads until one of several texts has come. */
  ChannelReceiveUntilMatchN(channel: number, texts: StringArray, charset: string, caseSensitive: boolean): boolean;
  /**
   * `ChannelReceiveUntilMatchN` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the
   * result.
   */
  ChannelReceiveUntilMatchNAsync(channel: number, texts: StringArray, charset: string, caseSensitive: boolean): Task;
  /** Forgets a channel with all that is known about it. A command that still runs is told to end. */
  ChannelRelease(channel: number): void;
  /** Closes a channel. */
  ChannelSendClose(channel: number): boolean;
  /** `ChannelSendClose` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ChannelSendCloseAsync(channel: number): Task;
  /** Sends bytes, such as input for a command. */
  ChannelSendData(channel: number, bytes: Buffer | ArrayBufferView): boolean;
  /** `ChannelSendData` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ChannelSendDataAsync(channel: number, bytes: Buffer | ArrayBufferView): Task;
  /** Tells the command that its input has ended. */
  ChannelSendEof(channel: number): boolean;
  /** `ChannelSendEof` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ChannelSendEofAsync(channel: number): Task;
  /** Sends text, in the given charset. A shell needs a line end after each command. */
  ChannelSendString(channel: number, text: string, charset: string): boolean;
  /** `ChannelSendString` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ChannelSendStringAsync(channel: number, text: string, charset: string): Task;
  /** Whether there is still a connection. */
  CheckConnection(): boolean;
  /** Forgets the modes of `SetTtyMode`. */
  ClearTtyModes(): void;
  /** Connects to a server. Log in next. */
  Connect(host: string, port: number): boolean;
  /** `Connect` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ConnectAsync(host: string, port: number): Task;
  /** Connects to a server through another one. */
  ConnectThroughSsh(ssh: Ssh, host: string, port: number): boolean;
  /** `ConnectThroughSsh` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ConnectThroughSshAsync(ssh: Ssh, host: string, port: number): Task;
  /** Answers a question of the server, and gives the next one. */
  ContinueKeyboardAuth(response: string): string | null;
  /** `ContinueKeyboardAuth` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  ContinueKeyboardAuthAsync(response: string): Task;
  /** Closes the connection, also for those who run through it. */
  Disconnect(): void;
  /** The status with which the command has ended; 0 also while it runs, -1 when it ended without one. */
  GetChannelExitStatus(channel: number): number;
  /** The number of a channel by its index in the list; -1 when there is none. */
  GetChannelNumber(index: number): number;
  /** The type of a channel by its index in the list. */
  GetChannelType(index: number): string | null;
  /** Takes the bytes that were read. */
  GetReceivedData(channel: number): Bytes;
  /** Takes at most so many of the bytes that were read. */
  GetReceivedDataN(channel: number, maxBytes: number): Bytes;
  /** How many bytes were read and not taken. */
  GetReceivedNumBytes(channel: number): number;
  /** Takes what the command has printed as errors, if `StderrToStdout` is off. */
  GetReceivedStderr(channel: number): Bytes;
  /** The same as `GetReceivedStderr`, as text. */
  GetReceivedStderrText(channel: number, charset: string): string | null;
  /** Takes the text that was read, in the given charset. */
  GetReceivedText(channel: number, charset: string): string | null;
  /** Takes the text up to and with `last`. It is empty while that has not come. */
  GetReceivedTextS(channel: number, last: string, charset: string): string | null;
  /** Opens a channel of another type and gives its number, or -1. */
  OpenCustomChannel(type: string): number;
  /** `OpenCustomChannel` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  OpenCustomChannelAsync(type: string): Task;
  /** Opens a channel to a host that the server connects to, and gives its number, or -1. */
  OpenDirectTcpIpChannel(host: string, port: number): number;
  /** `OpenDirectTcpIpChannel` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  OpenDirectTcpIpChannelAsync(host: string, port: number): Task;
  /** Opens a channel for a command or a shell and gives its number, or -1. */
  OpenSessionChannel(): number;
  /** `OpenSessionChannel` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  OpenSessionChannelAsync(): Task;
  /** The text that was read, without taking it. */
  PeekReceivedText(channel: number, charset: string): string | null;
  /** The channel of a `QuickCmdSend` command that has ended; -1: none within that time; -2: failure. */
  QuickCmdCheck(maxWaitMs: number): number;
  /** `QuickCmdCheck` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  QuickCmdCheckAsync(maxWaitMs: number): Task;
  /** Starts a command and gives its channel, or -1. Many can run at once: see `QuickCmdCheck`. */
  QuickCmdSend(command: string): number;
  /** `QuickCmdSend` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  QuickCmdSendAsync(command: string): Task;
  /** Runs a command and gives what it prints. */
  QuickCommand(command: string, charset: string): string | null;
  /** `QuickCommand` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  QuickCommandAsync(command: string, charset: string): Task;
  /** Starts a shell and gives its channel, or -1. */
  QuickShell(): number;
  /** `QuickShell` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  QuickShellAsync(): Task;
  /** Makes new keys for the connection. */
  ReKey(): boolean;
  /** `ReKey` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ReKeyAsync(): Task;
  /** Sends a packet without meaning, so that the connection stays open. */
  SendIgnore(): boolean;
  /** `SendIgnore` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendIgnoreAsync(): Task;
  /** Starts a command on a channel. */
  SendReqExec(channel: number, command: string): boolean;
  /** `SendReqExec` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendReqExecAsync(channel: number, command: string): Task;
  /** Asks for a terminal, such as `xterm`, before a shell or command starts. */
  SendReqPty(channel: number, type: string, cols: number, rows: number, pixelWidth: number, pixelHeight: number): boolean;
  /** `SendReqPty` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendReqPtyAsync(channel: number, type: string, cols: number, rows: number, pixelWidth: number, pixelHeight: number): Task;
  /** Sets a variable for the command. Servers allow only a few. */
  SendReqSetEnv(channel: number, name: string, value: string): boolean;
  /** `SendReqSetEnv` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendReqSetEnvAsync(channel: number, name: string, value: string): Task;
  /** Starts a shell on a channel. */
  SendReqShell(channel: number): boolean;
  /** `SendReqShell` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendReqShellAsync(channel: number): Task;
  /** Sends a signal, such as `TERM`, to the command. */
  SendReqSignal(channel: number, name: string): boolean;
  /** `SendReqSignal` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendReqSignalAsync(channel: number, name: string): Task;
  /** Starts a service of the server, such as `sftp`. */
  SendReqSubsystem(channel: number, name: string): boolean;
  /** `SendReqSubsystem` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendReqSubsystemAsync(channel: number, name: string): Task;
  /** Tells the terminal its new size. */
  SendReqWindowChange(channel: number, cols: number, rows: number, pixelWidth: number, pixelHeight: number): boolean;
  /** `SendReqWindowChange` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendReqWindowChangeAsync(channel: number, cols: number, rows: number, pixelWidth: number, pixelHeight: number): Task;
  /** Asks for X11. Nothing here can show windows. */
  SendReqX11Forwarding(channel: number, single: boolean, protocol: string, cookie: string, screen: number): boolean;
  /** `SendReqX11Forwarding` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendReqX11ForwardingAsync(channel: number, single: boolean, protocol: string, cookie: string, screen: number): Task;
  /** Always false: only servers send this. */
  SendReqXonXoff(channel: number, clientCanDo: boolean): boolean;
  /** `SendReqXonXoff` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendReqXonXoffAsync(channel: number, clientCanDo: boolean): Task;
  /** A mode, such as `ECHO`, for the terminals of `SendReqPty`. */
  SetTtyMode(name: string, value: number): boolean;
  /** Begins a login with questions, and gives the first ones as XML; `<userauth result="success"/>`: logged in. */
  StartKeyboardAuth(login: string): string | null;
  /** `StartKeyboardAuth` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  StartKeyboardAuthAsync(login: string): Task;
  /** The number of a channel that has news; -1: none within that time; -2: failure. */
  WaitForChannelMessage(maxWaitMs: number): number;
  /** `WaitForChannelMessage` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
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
  /** Reads a private key of PuTTY, from a text or a path. An encrypted one must be of version 2. */
  FromPuttyPrivateKey(text: string): boolean;
  /** Reads a public key in the form of RFC 4716. */
  FromRfc4716PublicKey(text: string): boolean;
  /** Reads a key from XML. */
  FromXml(text: string): boolean;
  /** Makes a new DSA key. */
  GenerateDsaKey(bits: number): boolean;
  /** Makes a new RSA key, of 2048 bits or more. The exponent is always 65537. */
  GenerateRsaKey(bits: number, exponent: number): boolean;
  /**
   * The fingerprint of the key, in the form of `Ssh.HostKeyFingerprint`. For Ed25519 keys `ssh-keygen` prints
   * another: to check a server, load the line that is known for it with `FromOpenSshPublicKey`, and compare both
   * fingerprints.
   */
  GenFingerprint(): string | null;
  /** The text of any file. */
  LoadText(path: string): string | null;
  /** Writes a text to a file. If it is a private key, only you can read the file. */
  SaveText(text: string, path: string): boolean;
  /** The private key for OpenSSH, encrypted with `Password` if you like. Ed25519 keys have no such form here. */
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
 * - The whole network can use the port, unless `ListenBindIpAddress` is `127.0.0.1`.
 * - It works in the background until `CloseTunnel`, or until the script ends: it doesn't keep the script running,
 *   as a server or a timer of yours does.
 * - After the SSH connection is lost, the port stays open, and serves again after the next `Connect` and login.
 */
export class SshTunnel extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /** What happened on the port, if `KeepAcceptLog` is on. */
  AcceptLog: string;
  /** A file for the same. */
  AcceptLogPath: string;
  /** Milliseconds to wait for a connection, 30000 at first. For what follows, `IdleTimeoutMs` counts. */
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
  /**
   * The fingerprint of the server's key, in the form of `Ssh.HostKeyFingerprint`. Compare it before you log in:
   * nobody else does.
   */
  readonly HostKeyFingerprint: string;
  /** How to log in to the HTTP proxy: `basic`, `digest`, `ntlm` or `negotiate`. */
  HttpProxyAuthMethod: string;
  /** The Windows domain of the proxy login, for NTLM. */
  HttpProxyDomain: string;
  /** The HTTP proxy to connect through; empty: none. It may have a port, as in `proxy:3128`. */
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
  /**
   * Takes an IPv6 address where a name has both kinds. Once a host could only be reached by IPv4, the process tries
   * that first for all hosts.
   */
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
  /** It is only stored: small pieces always leave at once. */
  TcpNoDelay: boolean;
  /** What happened in the tunnel, if `KeepTunnelLog` is on. */
  TunnelLog: string;
  /** A file for the same. */
  TunnelLogPath: string;
  /** Keywords that change rare details of this object; empty at first. */
  UncommonOptions: string;
  /** Logs in with a key. */
  AuthenticatePk(login: string, key: SshKey): boolean;
  /** `AuthenticatePk` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AuthenticatePkAsync(login: string, key: SshKey): Task;
  /** Logs in with a password. */
  AuthenticatePw(login: string, password: string): boolean;
  /** `AuthenticatePw` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AuthenticatePwAsync(login: string, password: string): Task;
  /** Logs in to servers that want both a password and a key. */
  AuthenticatePwPk(login: string, password: string, key: SshKey): boolean;
  /** `AuthenticatePwPk` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AuthenticatePwPkAsync(login: string, password: string, key: SshKey): Task;
  /** Logs in with `SecureString` objects. */
  AuthenticateSecPw(login: SecureString, password: SecureString): boolean;
  /** `AuthenticateSecPw` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AuthenticateSecPwAsync(login: SecureString, password: SecureString): Task;
  /** Logs in with a password and a key, from `SecureString` objects. */
  AuthenticateSecPwPk(login: SecureString, password: SecureString, key: SshKey): boolean;
  /** `AuthenticateSecPwPk` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AuthenticateSecPwPkAsync(login: SecureString, password: SecureString, key: SshKey): Task;
  /** Listens on a port, in the background; 0: any that is free, see `ListenPort`. */
  BeginAccepting(port: number): boolean;
  /** `BeginAccepting` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  BeginAcceptingAsync(port: number): Task;
  /** Ends all of it, and waits for that if you like. */
  CloseTunnel(wait: boolean): boolean;
  /** Connects to a server, and waits for its key no longer than `ConnectTimeoutMs`. Log in next. */
  Connect(host: string, port: number): boolean;
  /** `Connect` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ConnectAsync(host: string, port: number): Task;
  /** Connects to a server through another one. */
  ConnectThroughSsh(ssh: Ssh, host: string, port: number): boolean;
  /** `ConnectThroughSsh` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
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

/**
 * Brings data from a source to a sink, piece by piece: files, or what other calls read and write. Encrypting,
 * uploading and the like take such objects.
 * - There is no `HeartbeatMs`: `AbortCheck` is called every 100 ms.
 * - A run keeps the files with which it began. `SourceFile` and `SinkFile`, set meanwhile, are for the next one.
 */
export class Stream extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /** Always true. */
  readonly CanRead: boolean;
  /** Always true. */
  readonly CanWrite: boolean;
  /** Whether something can be read at once. */
  readonly DataAvailable: boolean;
  /** How many bytes are moved at once. */
  DefaultChunkSize: number;
  /** Whether all was read. */
  readonly EndOfStream: boolean;
  /** Whether `WriteClose` was called. */
  readonly IsWriteClosed: boolean;
  /** The number of bytes that the source will bring; -1: nobody knows. */
  Length: number;
  /** The same as `Length`, for sizes below 2 GB. */
  Length32: number;
  /** The number of bytes that came from the source. */
  readonly NumReceived: number;
  /** The number of bytes that went to the sink. */
  readonly NumSent: number;
  /** Why the last read failed: 1 time-out, 2 aborted, 3 the data has ended, 4 and 5 other reasons; 0: it did not. */
  readonly ReadFailReason: number;
  /**
   * Milliseconds to wait for something to read, 30000 at first. 0: most methods take what is there, but
   * `ReadNBytes`, `ReadToCRLF` and `ReadUntilMatch` wait for hours.
   */
  ReadTimeoutMs: number;
  /** The file to write to. */
  SinkFile: string;
  /** The file to read from. */
  SourceFile: string;
  /** Which piece of the source file is read, if `SourceFilePartSize` is set. */
  SourceFilePart: number;
  /** The size of the pieces in which the source file is read; 0: the whole file. */
  SourceFilePartSize: number;
  /** The first text that is written to a sink begins with a byte-order mark. */
  StringBom: boolean;
  /** The charset of texts that are read and written. A `SourceFile` with a mark of UTF-16 is read as that. */
  StringCharset: string;
  /** Why the last write failed: 1 time-out, 2 aborted, 3 closed, 4 and 5 other reasons; 0: it did not. */
  readonly WriteFailReason: number;
  /** It is only stored. */
  WriteTimeoutMs: number;
  /** Reads what is there and appends it to a `BinData`. */
  ReadBd(out: BinData): boolean;
  /** `ReadBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ReadBdAsync(out: BinData): Task;
  /** Waits for bytes and gives those that are there. */
  ReadBytes(): Bytes;
  /** `ReadBytes` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  ReadBytesAsync(): Task;
  /** The same as `ReadBytes`, as encoded text. */
  ReadBytesENC(encoding: string): string | null;
  /** `ReadBytesENC` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  ReadBytesENCAsync(encoding: string): Task;
  /** Reads so many bytes. */
  ReadNBytes(n: number): Bytes;
  /** `ReadNBytes` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  ReadNBytesAsync(n: number): Task;
  /** Reads so many bytes, as encoded text. */
  ReadNBytesENC(n: number, encoding: string): string | null;
  /** `ReadNBytesENC` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  ReadNBytesENCAsync(n: number, encoding: string): Task;
  /** Reads the text that is there and appends it to a `StringBuilder`. */
  ReadSb(out: StringBuilder): boolean;
  /** `ReadSb` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ReadSbAsync(out: StringBuilder): Task;
  /** Reads the text that is there. */
  ReadString(): string | null;
  /** `ReadString` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  ReadStringAsync(): Task;
  /** Reads a line, with its CR LF. */
  ReadToCRLF(): string | null;
  /** `ReadToCRLF` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  ReadToCRLFAsync(): Task;
  /** Reads text up to and with the given one. */
  ReadUntilMatch(match: string): string | null;
  /** `ReadUntilMatch` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  ReadUntilMatchAsync(match: string): Task;
  /** Forgets all data, for another use. `SourceFile` and `SinkFile` stay. */
  Reset(): void;
  /** Copies the source to the sink. */
  RunStream(): boolean;
  /** `RunStream` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  RunStreamAsync(): Task;
  /** Another stream reads what goes to the sink. When this one fails, reading fails behind what has come. */
  SetSinkStream(reader: Stream): boolean;
  /** Bytes become the source. */
  SetSourceBytes(bytes: Buffer | ArrayBufferView): boolean;
  /** What goes to the sink of another stream becomes the source. */
  SetSourceStream(writer: Stream): boolean;
  /** A text in the given charset becomes the source. */
  SetSourceString(text: string, charset: string): boolean;
  /** Writes the bytes of a `BinData`. */
  WriteBd(bytes: BinData): boolean;
  /** `WriteBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  WriteBdAsync(bytes: BinData): Task;
  /** Writes one byte. */
  WriteByte(value: number): boolean;
  /** `WriteByte` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  WriteByteAsync(value: number): Task;
  /** Writes bytes. */
  WriteBytes(bytes: Buffer | ArrayBufferView): boolean;
  /** `WriteBytes` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  WriteBytesAsync(bytes: Buffer | ArrayBufferView): Task;
  /** Decodes a text and writes its bytes. */
  WriteBytesENC(encoded: string, encoding: string): boolean;
  /** `WriteBytesENC` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  WriteBytesENCAsync(encoded: string, encoding: string): Task;
  /** Says that nothing more will be written. The reader waits for it. */
  WriteClose(): boolean;
  /** Writes the text of a `StringBuilder`. */
  WriteSb(text: StringBuilder): boolean;
  /** `WriteSb` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  WriteSbAsync(text: StringBuilder): Task;
  /** Writes a text. */
  WriteString(text: string): boolean;
  /** `WriteString` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  WriteStringAsync(text: string): Task;
}

/** A list of texts. */
export class StringArray extends LoggingObject {
  /** The number of texts. */
  readonly Count: number;
  /** Line ends inside the texts are CR LF, as at first, or LF. */
  Crlf: boolean;
  /** The number of texts. */
  readonly Length: number;
  /** Cuts off white space at both ends of each text. */
  Trim: boolean;
  /** From now on, a text that is there already is not added. */
  Unique: boolean;
  /** Appends a text. */
  Append(text: string): boolean;
  /** Appends the texts that `Serialize` has packed. */
  AppendSerialized(encoded: string): boolean;
  /** Removes all texts. */
  Clear(): void;
  /** Whether a text is there. */
  Contains(text: string): boolean;
  /** The index of a text, from an index on; -1: none. */
  Find(text: string, firstIndex: number): number;
  /** The index of the first text that fits a pattern, in which `*` stands for any characters; -1: none. */
  FindFirstMatch(pattern: string, firstIndex: number): number;
  /** A text by its index. */
  GetString(index: number): string | null;
  /** The length of a text. */
  GetStringLen(index: number): number;
  /** Adds a text before an index. */
  InsertAt(index: number, text: string): void;
  /** The last text. */
  LastString(): string | null;
  /** Appends the lines of a file. */
  LoadFromFile(path: string): boolean;
  /** Appends the lines of a file in the given charset. */
  LoadFromFile2(path: string, charset: string): boolean;
  /** Appends the lines of a text. */
  LoadFromText(text: string): void;
  /** Takes over the object that a finished task has made. Whether there is one, `TaskSuccess` of the task tells. */
  LoadTaskResult(task: Task): void;
  /** Takes the last text off. */
  Pop(): string | null;
  /** Puts a text in front. */
  Prepend(text: string): void;
  /** Removes all texts that are the same. */
  Remove(text: string): void;
  /** Removes a text by its index. */
  RemoveAt(index: number): boolean;
  /** Replaces a text by its index. */
  ReplaceAt(index: number, text: string): void;
  /** Writes one text to a file. */
  SaveNthToFile(index: number, path: string): boolean;
  /** Writes all texts to a file, one a line. */
  SaveToFile(path: string): boolean;
  /** Writes all texts to a file in the given charset, one a line. */
  SaveToFile2(path: string, charset: string): boolean;
  /** All texts, one a line. */
  SaveToText(): string | null;
  /** All texts packed into one, for `AppendSerialized`. */
  Serialize(): string | null;
  /** Sorts the texts. */
  Sort(ascending: boolean): void;
  /** Splits a text at each boundary and appends the parts. */
  SplitAndAppend(text: string, boundary: string): void;
  /** Removes the texts of another list. */
  Subtract(other: StringArray): void;
  /** Appends the texts of another list. */
  Union(other: StringArray): void;
}

/** A text that grows and changes in place, for large ones and for many small steps. */
export class StringBuilder extends TolvaneObject {
  /** The number that the text begins with. Setting it replaces the text. */
  IntValue: number;
  /** Whether the text could be base64. */
  readonly IsBase64: boolean;
  /** The length of the text. */
  readonly Length: number;
  /** Appends a text. */
  Append(value: string): boolean;
  /** Appends bytes of a `BinData` that are text in the given charset. */
  AppendBd(bytes: BinData, charset: string, offset: number, numBytes: number): boolean;
  /** Appends bytes as encoded text, such as `base64`. */
  AppendEncoded(bytes: Buffer | ArrayBufferView, encoding: string): boolean;
  /** Appends a number. */
  AppendInt(value: number): boolean;
  /** Appends a number. */
  AppendInt64(value: number): boolean;
  /** Appends a text and a line end, CR LF or LF. */
  AppendLine(value: string, crlf: boolean): boolean;
  /** Appends the text of another one. */
  AppendSb(other: StringBuilder): boolean;
  /** Empties the text. */
  Clear(): void;
  /** Whether the text contains another one. */
  Contains(part: string, caseSensitive: boolean): boolean;
  /** Whether the text contains a whole word. */
  ContainsWord(word: string, caseSensitive: boolean): boolean;
  /** Whether the text is the same. */
  ContentsEqual(text: string, caseSensitive: boolean): boolean;
  /** Whether another one has the same text. */
  ContentsEqualSb(other: StringBuilder, caseSensitive: boolean): boolean;
  /** Decodes the text, such as `base64`, into one in the given charset. */
  Decode(encoding: string, charset: string): boolean;
  /** Encodes the text, such as `base64` or `url`. */
  Encode(encoding: string, charset: string): boolean;
  /** Whether the text ends with another one. */
  EndsWith(part: string, caseSensitive: boolean): boolean;
  /** Decodes HTML entities such as `&amp;`. */
  EntityDecode(): boolean;
  /** The text between two marks, sought behind a third one. */
  GetAfterBetween(searchAfter: string, beginMark: string, endMark: string): string | null;
  /** What follows the last marker, or the whole text when there is none. `remove` cuts it off, with the marker. */
  GetAfterFinal(marker: string, remove: boolean): string | null;
  /** The text. */
  GetAsString(): string | null;
  /**
   * What stands before the first marker, or the whole text when there is none. `remove` cuts it off, with the
   * marker.
   */
  GetBefore(marker: string, remove: boolean): string | null;
  /** The text between two marks. */
  GetBetween(beginMark: string, endMark: string): string | null;
  /** The bytes that the text encodes, such as in `base64`. */
  GetDecoded(encoding: string): Bytes;
  /** The encoded text, such as `base64` or `url`. The text stays. */
  GetEncoded(encoding: string, charset: string): string | null;
  /**
   * A field by its index, such as a column of a line. Delimiters between double quotes, or behind a backslash,
   * don't count if you say so.
   */
  GetNth(index: number, delimiter: string, exceptDoubleQuoted: boolean, exceptEscaped: boolean): string | null;
  /** The last lines. */
  LastNLines(numLines: number, crlf: boolean): string | null;
  /** Reads a file in the given charset. */
  LoadFile(path: string, charset: string): boolean;
  /** Puts a text in front. */
  Prepend(value: string): boolean;
  /** Decodes Punycode, as in names of hosts. */
  PunyDecode(): boolean;
  /** Encodes the text as Punycode, as in names of hosts. */
  PunyEncode(): boolean;
  /** Cuts off the last marker and what follows it. */
  RemoveAfterFinal(marker: string): boolean;
  /** Cuts off the first marker and what stands before it. */
  RemoveBefore(marker: string): boolean;
  /** Replaces all occurrences of a text and gives their number. */
  Replace(value: string, replacement: string): number;
  /** Replaces what follows the last marker. */
  ReplaceAfterFinal(marker: string, replacement: string): boolean;
  /** Replaces what stands between two marks, with or without them. */
  ReplaceAllBetween(beginMark: string, endMark: string, replacement: string, replaceMarks: boolean): boolean;
  /** Replaces a text wherever it stands between two marks, and gives the number of places with such marks. */
  ReplaceBetween(beginMark: string, endMark: string, value: string, replacement: string): number;
  /** Replaces the first occurrence of a text. */
  ReplaceFirst(value: string, replacement: string): boolean;
  /** Replaces all occurrences of a text by a number, and gives how many there were. */
  ReplaceI(value: string, replacement: number): number;
  /** Replaces all occurrences of a whole word and gives their number. */
  ReplaceWord(word: string, replacement: string): number;
  /** Wipes and empties the text. */
  SecureClear(): void;
  /** Replaces a field by its index: see `GetNth`. */
  SetNth(index: number, value: string, delimiter: string, exceptDoubleQuoted: boolean, exceptEscaped: boolean): boolean;
  /** Replaces the text. */
  SetString(value: string): boolean;
  /** Whether the text starts with another one. */
  StartsWith(part: string, caseSensitive: boolean): boolean;
  /** Makes all line ends CR LF. */
  ToCRLF(): boolean;
  /** Makes all line ends LF. */
  ToLF(): boolean;
  /** Makes all letters small. */
  ToLowercase(): boolean;
  /** Makes all letters capitals. */
  ToUppercase(): boolean;
  /** Cuts off white space at both ends. */
  Trim(): boolean;
  /** Makes one space of all white space between words. */
  TrimInsideSpaces(): boolean;
  /** Writes the text to a file in the given charset, with a byte-order mark if you like. */
  WriteFile(path: string, charset: string, emitBom: boolean): boolean;
  /** The same as `WriteFile`, but leaves a file alone that has this text already. */
  WriteFileIfModified(path: string, charset: string, emitBom: boolean): boolean;
}

/** A list of many texts that needs little memory. */
export class StringTable extends LoggingObject {
  /** The number of texts. */
  readonly Count: number;
  /** Appends a text. */
  Append(value: string): boolean;
  /** Appends the lines of a file. Lines that are too long become several texts. */
  AppendFromFile(maxLineLen: number, charset: string, path: string): boolean;
  /** Appends the lines of a `StringBuilder`. */
  AppendFromSb(text: StringBuilder): boolean;
  /** Removes all texts. */
  Clear(): void;
  /** The index of the first text that contains another one, from an index on; -1: none. */
  FindSubstring(startIndex: number, text: string, caseSensitive: boolean): number;
  /** The number in a text; -1 when there is no such index. */
  IntAt(index: number): number;
  /** Writes all texts to a file, one a line, with CR LF or LF behind each. */
  SaveToFile(charset: string, crlf: boolean, path: string): boolean;
  /**
   * Splits a text at each delimiter and appends the parts. Delimiters between double quotes, or behind a backslash,
   * don't count if you say so.
   */
  SplitAndAppend(text: string, delimiter: string, exceptDoubleQuoted: boolean, exceptEscaped: boolean): boolean;
  /** A text by its index. */
  StringAt(index: number): string | null;
}

/**
 * Tar archives, also compressed ones: add files and folders, then `WriteTar`; or `Untar`.
 * - What was added stays for the next archive of the object. It is packed once, however often it was added.
 * - Of a link, what it leads to is packed, folders as well.
 * - Files and folders keep their access rights, as far as the umask lets them when they are extracted, and the
 *   owner can always read and write them. `FileMode`, `DirMode` and `ScriptFileMode` set others for all that is
 *   packed.
 * - A link that is extracted becomes a copy of the file that it names. A symbolic one that names no file in the
 *   archive is left out.
 */
export class Tar extends ReportingObject {
  /** Extracting fills `XmlListing`. */
  CaptureXmlListing: boolean;
  /** The charset of names in archives that are read, `utf-8` at first. Those that are written have UTF-8. */
  Charset: string;
  /** The access rights of all folders, once it is set; else each has its own. */
  DirMode: number;
  /** Is put before every name but those of `AddFile2`. */
  DirPrefix: string;
  /** The access rights of all files, once it is set; else each has its own. */
  FileMode: number;
  /** The number of the group that files belong to. */
  GroupId: number;
  /** The name of the group that files belong to. */
  GroupName: string;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** `MustMatch` and `MustNotMatch` look at the letter case. */
  MatchCaseSensitive: boolean;
  /** Only files that fit the pattern are written or extracted; empty: all. */
  MustMatch: string;
  /** Files that fit the pattern are neither written nor extracted. */
  MustNotMatch: string;
  /** Extracts absolute paths below the folder, as at first. */
  NoAbsolutePaths: boolean;
  /** The number of folders that were added. */
  readonly NumDirRoots: number;
  /** What `PercentDone` counts to: 100, or up to 100000 for finer steps. */
  PercentDoneScale: number;
  /** The access rights of all scripts such as `*.sh`, once it is set; else each has its own, and can be run. */
  ScriptFileMode: number;
  /** Extracting writes nothing: entries are only counted and listed. */
  SuppressOutput: boolean;
  /** `MustMatch` and `MustNotMatch` look at the letter case. */
  UntarCaseSensitive: boolean;
  /** The log names each entry. */
  UntarDebugLog: boolean;
  /** Extracts all files into one folder, without theirs. */
  UntarDiscardPaths: boolean;
  /** The folder to extract into. */
  UntarFromDir: string;
  /** The most entries to extract; 0: all. */
  UntarMaxCount: number;
  /** The number of the user that files belong to. */
  UserId: number;
  /** The name of the user that files belong to. */
  UserName: string;
  /** `gnu`, `ustar` or `pax`. */
  WriteFormat: string;
  /** The entries that were extracted last, as XML, if `CaptureXmlListing` is on. */
  XmlListing: string;
  /** Adds what lies in a folder, without its name. */
  AddDirRoot(path: string): boolean;
  /** Adds what lies in a folder, below another path in the archive. */
  AddDirRoot2(prefix: string, path: string): boolean;
  /** Adds a file. It is read when an archive is written, and stays for later ones. */
  AddFile(path: string): boolean;
  /** Adds a file under another path in the archive. One that ends in `/` is the folder for it. */
  AddFile2(path: string, pathInTar: string): boolean;
  /** Makes a package for Debian from two archives, one with control files and one with data. */
  CreateDeb(controlPath: string, dataPath: string, packagePath: string): boolean;
  /** A folder that was added, by its index. */
  GetDirRoot(index: number): string | null;
  /** The entries of an archive as XML. */
  ListXml(path: string): string | null;
  /** `ListXml` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  ListXmlAsync(path: string): Task;
  /** Extracts an archive and gives the number of entries, or -1. */
  Untar(path: string): number;
  /** `Untar` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  UntarAsync(path: string): Task;
  /** Extracts an archive that bzip2 has compressed. */
  UntarBz2(path: string): boolean;
  /** `UntarBz2` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  UntarBz2Async(path: string): Task;
  /** The data of the first entry that fits the pattern. */
  UntarFirstMatchingToMemory(archive: Buffer | ArrayBufferView, pattern: string): Bytes;
  /** Extracts an archive in memory and gives the number of entries, or -1. */
  UntarFromMemory(archive: Buffer | ArrayBufferView): number;
  /** `UntarFromMemory` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  UntarFromMemoryAsync(archive: Buffer | ArrayBufferView): Task;
  /** Extracts an archive that gzip has compressed. */
  UntarGz(path: string): boolean;
  /** `UntarGz` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  UntarGzAsync(path: string): Task;
  /** Extracts an archive that compress has compressed. */
  UntarZ(path: string): boolean;
  /** `UntarZ` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  UntarZAsync(path: string): Task;
  /** Whether an archive is whole. */
  VerifyTar(path: string): boolean;
  /** `VerifyTar` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  VerifyTarAsync(path: string): Task;
  /** Writes an archive. */
  WriteTar(path: string): boolean;
  /** `WriteTar` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  WriteTarAsync(path: string): Task;
  /** Writes an archive and compresses it by bzip2. */
  WriteTarBz2(path: string): boolean;
  /** `WriteTarBz2` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  WriteTarBz2Async(path: string): Task;
  /** Writes an archive and compresses it by gzip. */
  WriteTarGz(path: string): boolean;
  /** `WriteTarGz` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  WriteTarGzAsync(path: string): Task;
}

/**
 * A call that an `...Async` method has packed. `Run` makes it on another thread; then `TaskSuccess` and the result
 * can be asked for.
 */
export class Task extends LoggingObject {
  /** Whether it has ended, in any way. */
  readonly Finished: boolean;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** Whether it was not started yet. */
  readonly Inert: boolean;
  /** Keeps what the call tells about its progress: see `ProgressInfoName`. */
  KeepProgressLog: boolean;
  /** Whether it is queued or running. */
  readonly Live: boolean;
  /** How much of the call is done. */
  readonly PercentDone: number;
  /** How much the call has told about its progress. */
  readonly ProgressLogSize: number;
  /** The log of the call: the reason when it has failed. */
  readonly ResultErrorText: string;
  /** The kind of the result: `bool`, `int`, `ulong`, `string`, `bytes`, `object` or `void`. */
  readonly ResultType: string;
  /** `empty`, `loaded`, `queued`, `running`, `canceled`, `aborted` or `completed`. */
  readonly Status: string;
  /** 1 empty, 2 loaded, 3 queued, 4 running, 5 canceled, 6 aborted, 7 completed. */
  readonly StatusInt: number;
  /** A number of its own. */
  readonly TaskId: number;
  /** Whether the call succeeded. */
  readonly TaskSuccess: boolean;
  /** Any text that you want to keep with it. */
  UserData: string;
  /** Asks the running call to stop, or takes back one that waits for its turn; false when there is none. */
  Cancel(): boolean;
  /** Forgets what the call has told about its progress. */
  ClearProgressLog(): void;
  /** The bytes that the call has given. */
  CopyResultBytes(): Bytes;
  /** What the call has given, if that is true or false. */
  GetResultBool(): boolean;
  /** Takes the bytes that the call has given, which are there only once. */
  GetResultBytes(): Bytes;
  /** The number that the call has given. */
  GetResultInt(): number;
  /** The text that the call has given. */
  GetResultString(): string | null;
  /** The name of something that the call has told, by its index. */
  ProgressInfoName(index: number): string | null;
  /** The value of something that the call has told, by its index. */
  ProgressInfoValue(index: number): string | null;
  /** Forgets something that the call has told, by its index. */
  RemoveProgressInfo(index: number): void;
  /**
   * Makes the call on another thread and then calls back, with another object for the same task; without a function
   * it makes the call at once and waits. A task runs once: after that, this only calls back.
   */
  Run(callback?: (task: Task) => void): boolean;
  /** Waits that many milliseconds and blocks the script meanwhile. */
  SleepMs(ms: number): void;
}

/** Tasks that run one after the other. */
export class TaskChain extends LoggingObject {
  /** Whether it has ended, in any way. */
  readonly Finished: boolean;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** Whether it was not started yet. */
  readonly Inert: boolean;
  /** Whether it is queued or running. */
  readonly Live: boolean;
  /** The number of tasks. */
  readonly NumTasks: number;
  /** `empty`, `loaded`, `queued`, `running`, `canceled`, `aborted` or `completed`. */
  readonly Status: string;
  /** 1 empty, 2 loaded, 3 queued, 4 running, 5 canceled, 6 aborted, 7 completed. */
  readonly StatusInt: number;
  /** The tasks behind one that fails are not run, as at first. */
  StopOnFailedTask: boolean;
  /** Appends a task. */
  Append(task: Task): boolean;
  /** Asks the running call to stop, or takes back one that waits for its turn; false when there is none. */
  Cancel(): boolean;
  /** A task by its index. */
  GetTask(index: number): Task | null;
  /**
   * Makes the call on another thread and then calls back, with another object for the same task; without a function
   * it makes the call at once and waits. A task runs once: after that, this only calls back.
   */
  Run(callback?: (task: TaskChain) => void): boolean;
  /** Waits that many milliseconds and blocks the script meanwhile. */
  SleepMs(ms: number): void;
}

/**
 * The root certificates that this process trusts: collect them, then `Activate`. Until a list is active, methods
 * that verify accept any root (ask `IsRootTrusted`).
 * - The roots of the system are those of its package `ca-certificates`, which slim images lack. Those of Node.js
 *   are in `tls.rootCertificates`: write them to a file for `LoadCaCertsPem`.
 */
export class TrustedRoots extends ReportingObject {
  /** The number of roots. */
  readonly NumCerts: number;
  /** Also trusts the roots of the system, as at first. It holds for the whole process. */
  TrustSystemCaRoots: boolean;
  /** From now on, this process trusts only these roots. */
  Activate(): boolean;
  /** Adds a root. */
  AddCert(cert: Cert): boolean;
  /** Adds the trusted certificates of a key store. */
  AddJavaKeyStore(store: JavaKeyStore): boolean;
  /** `AddJavaKeyStore` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AddJavaKeyStoreAsync(store: JavaKeyStore): Task;
  /** Ends what `Activate` has begun, and removes the roots from this object. */
  Deactivate(): boolean;
  /** A root by its index. */
  GetCert(index: number): Cert | null;
  /** Loads the roots of a PEM file. */
  LoadCaCertsPem(path: string): boolean;
  /** `LoadCaCertsPem` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  LoadCaCertsPemAsync(path: string): Task;
}

/** Files and data of the old program compress (`.Z`). */
export class UnixCompress extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** Compresses a file. */
  CompressFile(inPath: string, outPath: string): boolean;
  /** `CompressFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  CompressFileAsync(inPath: string, outPath: string): Task;
  /** Compresses a file into memory. */
  CompressFileToMem(inPath: string): Bytes;
  /** `CompressFileToMem` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  CompressFileToMemAsync(inPath: string): Task;
  /** Compresses bytes. */
  CompressMemory(input: Buffer | ArrayBufferView): Bytes;
  /** Compresses bytes into a file. */
  CompressMemToFile(input: Buffer | ArrayBufferView, outPath: string): boolean;
  /**
   * Compresses a text in the given charset, behind its byte-order mark if it has one. `no-bom-utf-8` leaves that
   * out.
   */
  CompressString(text: string, charset: string): Bytes;
  /** Compresses a text into a file. */
  CompressStringToFile(text: string, charset: string, outPath: string): boolean;
  /** Decompresses a file. */
  UncompressFile(inPath: string, outPath: string): boolean;
  /** `UncompressFile` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  UncompressFileAsync(inPath: string, outPath: string): Task;
  /** Decompresses a file into memory. */
  UncompressFileToMem(inPath: string): Bytes;
  /** `UncompressFileToMem` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  UncompressFileToMemAsync(inPath: string): Task;
  /** Decompresses a file that holds text in the given charset. */
  UncompressFileToString(inPath: string, charset: string): string | null;
  /** `UncompressFileToString` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  UncompressFileToStringAsync(inPath: string, charset: string): Task;
  /** Decompresses bytes. */
  UncompressMemory(input: Buffer | ArrayBufferView): Bytes;
  /** Decompresses bytes into a file. */
  UncompressMemToFile(input: Buffer | ArrayBufferView, outPath: string): boolean;
  /** Decompresses text in the given charset. */
  UncompressString(input: Buffer | ArrayBufferView, charset: string): string | null;
  /** Extracts a compressed Tar archive into a folder. `noAbsolute` keeps absolute paths inside of it. */
  UnTarZ(path: string, directory: string, noAbsolute: boolean): boolean;
  /** `UnTarZ` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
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
  /** Asks the server whether it wants the upload before the body is sent, as at first. */
  Expect100Continue: boolean;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** The host to upload to. */
  Hostname: string;
  /** Milliseconds without progress after which the upload gives up. */
  IdleTimeoutMs: number;
  /** The login for the server. */
  Login: string;
  /** How many bytes of the upload were sent; 4294967295 stands for more. */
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
  /**
   * Takes an IPv6 address where a name has both kinds. Once a host could only be reached by IPv4, the process tries
   * that first for all hosts.
   */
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
  readonly ResponseBody: Bytes;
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
  /**
   * The versions of TLS to use, such as `TLS 1.1` or `TLS 1.2 or higher`, which is also what an unknown name means;
   * `default`: all.
   */
  SslProtocol: string;
  /**
   * The public keys that the server may have: hash, encoding and fingerprints, such as `sha256, base64, K87o...`.
   * Empty: any.
   */
  TlsPinSet: string;
  /** The bytes of the whole upload, header and body; 4294967295 stands for more. */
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
  /**
   * Starts the upload in the background: `UploadInProgress` tells until when, `UploadSuccess` how it ended. The end
   * of the script, which doesn't wait for it, cuts it off.
   */
  BeginUpload(): boolean;
  /** Uploads and waits for the answer. */
  BlockingUpload(): boolean;
  /** `BlockingUpload` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  BlockingUploadAsync(): Task;
  /** Removes the files. */
  ClearFileReferences(): void;
  /** Removes the form fields. */
  ClearParams(): void;
  /** Waits that many milliseconds and blocks the script meanwhile. */
  SleepMs(ms: number): void;
  /** The whole request as it would be sent. */
  UploadToMemory(): Bytes;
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
 * - A message may come in several frames: call `ReadFrame` until `FinalFrame` is true, and only then
 *   `GetFrameData`. What you leave there is joined with the next message.
 * - A Close frame is a frame as well: `ReadFrame` succeeds, and `CloseReceived` tells.
 * - After a time-out read again: nothing is lost. After other failures, and when a send has failed in the middle,
 *   the connection is over.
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
  /** `ReadFrame` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ReadFrameAsync(): Task;
  /** Says that the WebSocket ends, with a status such as 1000 and a reason, or without. */
  SendClose(includeStatus: boolean, statusCode: number, reason: string): boolean;
  /** `SendClose` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendCloseAsync(includeStatus: boolean, statusCode: number, reason: string): Task;
  /** Sends text. `isFinal` false: the message goes on in the next frame. */
  SendFrame(text: string, isFinal: boolean): boolean;
  /** `SendFrame` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendFrameAsync(text: string, isFinal: boolean): Task;
  /** Sends the bytes of a `BinData`. `isFinal` false: the message goes on in the next frame. */
  SendFrameBd(bytes: BinData, isFinal: boolean): boolean;
  /** `SendFrameBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendFrameBdAsync(bytes: BinData, isFinal: boolean): Task;
  /** Sends the text of a `StringBuilder`. `isFinal` false: the message goes on in the next frame. */
  SendFrameSb(text: StringBuilder, isFinal: boolean): boolean;
  /** `SendFrameSb` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendFrameSbAsync(text: StringBuilder, isFinal: boolean): Task;
  /** Sends a ping, which the peer answers with the same text. */
  SendPing(text: string): boolean;
  /** `SendPing` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendPingAsync(text: string): Task;
  /** Answers the last ping, if `PingAutoRespond` is off. */
  SendPong(): boolean;
  /** `SendPong` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  SendPongAsync(): Task;
  /** The `Rest` object that is connected to the server. It is of no use for other requests then. */
  UseConnection(rest: Rest): boolean;
  /** Whether the server has agreed. Then the WebSocket is open. */
  ValidateServerHandshake(): boolean;
}

/**
 * An element of an XML document, with its attributes and children. Paths lead deeper: `a|b[1]|c`. Methods ending in
 * 2 move this object; the others give a new one.
 * - An element has one text and no comments, so mixed content does not survive a round trip.
 * - References such as `&#233;` stay as they are written, but for `&lt;`, `&gt;`, `&amp;`, `&quot;` and `&apos;`:
 *   `DecodeEntities` reads them.
 * - External entities and DTDs are never fetched.
 */
export class Xml extends LoggingObject {
  /** Writes the content as a CDATA section. */
  Cdata: boolean;
  /** The text of the element. References such as `&#252;` stay in it: see `DecodeEntities`. */
  Content: string;
  /** The text of the element as a number. */
  ContentInt: number;
  /** The document type, as it stands in the document. */
  DocType: string;
  /** Writes a byte-order mark in front. */
  EmitBom: boolean;
  /** Writes no line breaks and indents. */
  EmitCompact: boolean;
  /** Writes the XML declaration in front, as at first. */
  EmitXmlDecl: boolean;
  /** The charset in the declaration, and of saved files. */
  Encoding: string;
  /** The number that `[i]` in a path stands for. */
  I: number;
  /** Whether the content could be base64. */
  readonly IsBase64: boolean;
  /** The number that `[j]` in a path stands for. */
  J: number;
  /** The number that `[k]` in a path stands for. */
  K: number;
  /** The number of attributes. */
  readonly NumAttributes: number;
  /** The number of children. */
  readonly NumChildren: number;
  /** Sorting doesn't look at the letter case. */
  SortCaseInsensitive: boolean;
  /** The declaration says `standalone="yes"`. */
  Standalone: boolean;
  /** The name of the element. */
  Tag: string;
  /** What stands before ":" in the tag. */
  TagNsPrefix: string;
  /** The path to the element from the top of the document. */
  readonly TagPath: string;
  /** What follows ":" in the tag. */
  TagUnprefixed: string;
  /** A number that is the same for all objects on one document. */
  readonly TreeId: number;
  /**
   * The contents of all elements with a tag, here or deeper, in one text with blanks between. What lies deeper
   * comes later. `skipTags` names elements to pass over: `a|b`.
   */
  AccumulateTagContent(tag: string, skipTags: string): string | null;
  /** Adds an attribute. */
  AddAttribute(name: string, value: string): boolean;
  /** Adds an attribute with a number. */
  AddAttributeInt(name: string, value: number): boolean;
  /** Moves another element, with all that is in it, to the end of this one. */
  AddChildTree(tree: Xml): boolean;
  /** Sets an attribute. */
  AddOrUpdateAttribute(name: string, value: string): void;
  /** Sets an attribute to a number. */
  AddOrUpdateAttributeI(name: string, value: number): void;
  /** Adds a line such as `<?xml-stylesheet ... ?>` to the document. */
  AddStyleSheet(styleSheet: string): void;
  /** Adds a number to the one in an attribute. */
  AddToAttribute(name: string, amount: number): void;
  /** Adds a number to the one in a child. */
  AddToChildContent(key: string, amount: number): void;
  /** Adds a number to the one in the content. */
  AddToContent(amount: number): void;
  /** Appends a text to the content. */
  AppendToContent(text: string): boolean;
  /** Bytes become the content, encoded as in mail headers (B). */
  BEncodeContent(charset: string, data: Buffer | ArrayBufferView): boolean;
  /** Whether the content of a child fits a pattern, in which `*` stands for any characters. */
  ChildContentMatches(tagPath: string, pattern: string, caseSensitive: boolean): boolean;
  /** Begins a new document. */
  Clear(): void;
  /** Whether the content fits a pattern, in which `*` stands for any characters. */
  ContentMatches(pattern: string, caseSensitive: boolean): boolean;
  /** Takes tag, content and attributes of another element. */
  Copy(other: Xml): void;
  /** This object becomes another one on the same element. */
  CopyRef(other: Xml): void;
  /** The bytes that `BEncodeContent` or `QEncodeContent` has encoded. */
  DecodeContent(): Bytes;
  /** A text with its entities, such as `&amp;`, decoded. */
  DecodeEntities(text: string): string | null;
  /** Decrypts what `EncryptContent` has encrypted. A wrong password gives garbage, not a failure. */
  DecryptContent(password: string): boolean;
  /** Encrypts the content with a password. */
  EncryptContent(password: string): boolean;
  /** Takes a child out of the document and gives it. */
  ExtractChildByIndex(index: number): Xml | null;
  /** Takes the first child out that has this tag and attribute, and gives it. */
  ExtractChildByName(parentAndKey: string, attrName: string, pattern: string): Xml | null;
  /** The child at a path. */
  FindChild(tagPath: string): Xml | null;
  /** Moves to the child at a path. */
  FindChild2(tagPath: string): boolean;
  /** The next sibling, or this element, in which a child fits a pattern. */
  FindNextRecord(parentAndKey: string, pattern: string): Xml | null;
  /** The child at a path, which is made if it is missing. */
  FindOrAddNewChild(tagPath: string): Xml | null;
  /** The first child. */
  FirstChild(): Xml | null;
  /** Moves to the first child. */
  FirstChild2(): boolean;
  /** The name of an attribute by its index. */
  GetAttributeName(index: number): string | null;
  /** The value of an attribute by its index. */
  GetAttributeValue(index: number): string | null;
  /** The value of an attribute by its index, as a number. */
  GetAttributeValueInt(index: number): number;
  /** The value of an attribute. */
  GetAttrValue(name: string): string | null;
  /** The value of an attribute, as a number. */
  GetAttrValueInt(name: string): number;
  /** The bytes that `SetBinaryContent` has stored. */
  GetBinaryContent(unzip: boolean, decrypt: boolean, password: string): Bytes;
  /** A child by its index. */
  GetChild(index: number): Xml | null;
  /** Moves to a child by its index. */
  GetChild2(index: number): boolean;
  /** An attribute of the child at a path. */
  GetChildAttrValue(path: string, name: string): string | null;
  /** The content of the child at a path, as true or false. */
  GetChildBoolValue(path: string): boolean;
  /** The content of the child at a path. */
  GetChildContent(path: string): string | null;
  /** The content of a child by its index. */
  GetChildContentByIndex(index: number): string | null;
  /** Appends the content of the child at a path to a `StringBuilder`. */
  GetChildContentSb(path: string, out: StringBuilder): boolean;
  /** The first child with this tag and content. */
  GetChildExact(tag: string, content: string): Xml | null;
  /** The content of the child at a path, as a number. */
  GetChildIntValue(path: string): number;
  /** The tag of a child by its index. */
  GetChildTag(index: number): string | null;
  /** The tag of a child by its index. */
  GetChildTagByIndex(index: number): string | null;
  /** The first child with this tag whose attribute fits a pattern. */
  GetChildWithAttr(parentAndKey: string, attrName: string, pattern: string): Xml | null;
  /** The first child with this content. */
  GetChildWithContent(content: string): Xml | null;
  /** The child at a path. */
  GetChildWithTag(tagPath: string): Xml | null;
  /** One of the children with this tag, 0 for the first. */
  GetNthChildWithTag(parentAndKey: string, n: number): Xml | null;
  /** Moves to one of the children with this tag, 0 for the first. */
  GetNthChildWithTag2(key: string, n: number): boolean;
  /** The element around this one. */
  GetParent(): Xml | null;
  /** Moves to the element around this one. */
  GetParent2(): boolean;
  /** The outermost element. */
  GetRoot(): Xml | null;
  /** Moves to the outermost element. */
  GetRoot2(): void;
  /** Another object on this element. */
  GetSelf(): Xml | null;
  /** The element as XML, with all that is in it, but without the namespaces that are declared around it. */
  GetXml(): string | null;
  /** Appends the element to a `BinData`, as XML. */
  GetXmlBd(out: BinData): boolean;
  /** Appends the element to a `StringBuilder`, as XML. */
  GetXmlSb(out: StringBuilder): boolean;
  /** Whether there is such an attribute. */
  HasAttribute(name: string): boolean;
  /** Whether there is an attribute with this value. */
  HasAttrWithValue(name: string, value: string): boolean;
  /** Whether a child has this content. */
  HasChildWithContent(content: string): boolean;
  /** Whether there is a child at a path. */
  HasChildWithTag(tagPath: string): boolean;
  /** Whether the child at a path has this content. */
  HasChildWithTagAndContent(tagPath: string, content: string): boolean;
  /**
   * Moves another element, with all that is in it, behind a child. It is taken out of its place first: among the
   * children of one parent the index counts those that are left.
   */
  InsertChildTreeAfter(index: number, tree: Xml): void;
  /** Moves another element, with all that is in it, before a child. The index counts as for `InsertChildTreeAfter`. */
  InsertChildTreeBefore(index: number, tree: Xml): void;
  /** The last child. */
  LastChild(): Xml | null;
  /** Moves to the last child. */
  LastChild2(): boolean;
  /** Reads the XML in a `BinData`, which never names a file. */
  LoadBd(bytes: BinData, autoTrim: boolean): boolean;
  /** Reads the XML in a `StringBuilder`. */
  LoadSb(text: StringBuilder, autoTrim: boolean): boolean;
  /**
   * Reads XML and trims contents. A short text such as `a.xml` names a file. Of a text that broke off, what came is
   * read, and the result is false.
   */
  LoadXml(text: string): boolean;
  /** Reads XML. `autoTrim` cuts off white space around contents. */
  LoadXml2(text: string, autoTrim: boolean): boolean;
  /** Reads an XML file and trims contents. */
  LoadXmlFile(path: string): boolean;
  /** Reads an XML file. `autoTrim` cuts off white space around contents. */
  LoadXmlFile2(path: string, autoTrim: boolean): boolean;
  /** Appends a child and gives it. A path makes what is missing on the way. */
  NewChild(tagPath: string, content: string): Xml | null;
  /** Appends a child. A path makes what is missing on the way. */
  NewChild2(tagPath: string, content: string): void;
  /** Adds a child behind the one with this index, and gives it. */
  NewChildAfter(index: number, tag: string, content: string): Xml | null;
  /** Adds a child before the one with this index, and gives it. */
  NewChildBefore(index: number, tag: string, content: string): Xml | null;
  /** Appends a child with a number. */
  NewChildInt2(tagPath: string, value: number): void;
  /**
   * Moves to the next element of the whole tree below. Begin with an empty `StringBuilder`, and hand it over each
   * time.
   */
  NextInTraversal2(state: StringBuilder): boolean;
  /** The next element beside this one. */
  NextSibling(): Xml | null;
  /** Moves to the next element beside this one. */
  NextSibling2(): boolean;
  /** The number of children of the element at a path; -1 when there is none. */
  NumChildrenAt(path: string): number;
  /** The number of children with this tag. */
  NumChildrenHavingTag(parentAndKey: string): number;
  /** The element before this one. */
  PreviousSibling(): Xml | null;
  /** Moves to the element before this one. */
  PreviousSibling2(): boolean;
  /** Removes an attribute from this element and all below, and gives the number of elements that had it. */
  PruneAttribute(name: string): number;
  /** Removes all elements with a tag, here or deeper, and gives their number. */
  PruneTag(tag: string): number;
  /** Bytes become the content, encoded as in mail headers (Q). */
  QEncodeContent(charset: string, data: Buffer | ArrayBufferView): boolean;
  /** Removes all attributes. */
  RemoveAllAttributes(): boolean;
  /** Removes all children. */
  RemoveAllChildren(): void;
  /** Removes an attribute. */
  RemoveAttribute(name: string): boolean;
  /** Removes all children with this tag. */
  RemoveChild(parentAndKey: string): void;
  /** Removes a child by its index. */
  RemoveChildByIndex(index: number): void;
  /** Removes all children with this content. */
  RemoveChildWithContent(content: string): void;
  /** Takes the element out of its document. It begins one of its own. */
  RemoveFromTree(): void;
  /** Removes lines of `AddStyleSheet` that have this attribute, and gives their number. */
  RemoveStyleSheet(attrName: string, attrValue: string): number;
  /** Writes the bytes that `SetBinaryContent` has stored to a file. */
  SaveBinaryContent(path: string, unzip: boolean, decrypt: boolean, password: string): boolean;
  /** Writes the element to a file, as XML. Control characters, which other programs refuse, stay: see `Scrub`. */
  SaveXml(path: string): boolean;
  /**
   * Cleans the document, by words such as `ContentTrimEnds`, `ContentTrimInside`, `AttrTrimEnds`, `AttrTrimInside`,
   * `RemoveCtrl`, `LowercaseTags` and `LowercaseAttrs`.
   */
  Scrub(directives: string): void;
  /** The next element below whose content fits a pattern. `after` is the one found last: begin with this element. */
  SearchAllForContent(after: Xml, pattern: string): Xml | null;
  /** Moves to the next element below whose content fits a pattern. */
  SearchAllForContent2(after: Xml, pattern: string): boolean;
  /**
   * The next element below with this tag whose attribute fits a pattern. `after` is the one found last: begin with
   * this element.
   */
  SearchForAttribute(after: Xml, key: string, attrName: string, pattern: string): Xml | null;
  /** Moves to the next element below with this tag whose attribute fits a pattern. */
  SearchForAttribute2(after: Xml, key: string, attrName: string, pattern: string): boolean;
  /**
   * The next element below with this tag whose content fits a pattern. `after` is the one found last: begin with
   * this element.
   */
  SearchForContent(after: Xml, tag: string, pattern: string): Xml | null;
  /** Moves to the next element below with this tag whose content fits a pattern. */
  SearchForContent2(after: Xml, tag: string, pattern: string): boolean;
  /** The next element below with this tag. `after` is the one found last: begin with this element. */
  SearchForTag(after: Xml, key: string): Xml | null;
  /** Moves to the next element below with this tag. */
  SearchForTag2(after: Xml, key: string): boolean;
  /** Stores bytes as base64, compressed or encrypted if you like. */
  SetBinaryContent(data: Buffer | ArrayBufferView, zip: boolean, encrypt: boolean, password: string): boolean;
  /** Stores the bytes of a file: see `SetBinaryContent`. */
  SetBinaryContentFromFile(path: string, zip: boolean, encrypt: boolean, password: string): boolean;
  /** Sorts the children by an attribute. */
  SortByAttribute(attrName: string, ascending: boolean): void;
  /** Sorts the children by the number in an attribute. */
  SortByAttributeInt(attrName: string, largestFirst: boolean): void;
  /** Sorts the children by their contents. */
  SortByContent(ascending: boolean): void;
  /** Sorts the children by their tags. */
  SortByTag(ascending: boolean): void;
  /** Sorts the children by an attribute of one of their children. */
  SortRecordsByAttribute(key: string, attrName: string, ascending: boolean): void;
  /** Sorts the children by the content of one of their children. */
  SortRecordsByContent(key: string, ascending: boolean): void;
  /** Sorts the children by the number in one of their children. */
  SortRecordsByContentInt(key: string, ascending: boolean): void;
  /** Swaps tag, content and attributes with another element. */
  SwapNode(other: Xml): boolean;
  /** Swaps tag, content, attributes and children with another element. */
  SwapTree(other: Xml): boolean;
  /** The content of the first element with this tag, here or deeper. */
  TagContent(key: string): string | null;
  /** Whether the element has this tag. */
  TagEquals(tag: string): boolean;
  /** The index of the child at a path; -1 when there is none. */
  TagIndex(tagPath: string): number;
  /** Whether this stands before ":" in the tag. */
  TagNsEquals(prefix: string): boolean;
  /** Whether this follows ":" in the tag. */
  TagUnpEquals(name: string): boolean;
  /** Follows a path and does what its end says: `*` gives the content, `(name)` an attribute, `$` moves there. */
  TolvanePath(path: string): string | null;
  /** Decompresses what `ZipContent` has compressed. */
  UnzipContent(): boolean;
  /** Decompresses what `ZipTree` has compressed. */
  UnzipTree(): boolean;
  /** Sets the content of the element at a path, and makes it if you say so. */
  UpdateAt(path: string, autoCreate: boolean, value: string): boolean;
  /** Sets an attribute of the element at a path, and makes the element if you say so. */
  UpdateAttrAt(path: string, autoCreate: boolean, name: string, value: string): boolean;
  /** Sets an attribute. */
  UpdateAttribute(name: string, value: string): boolean;
  /** Sets an attribute to a number. */
  UpdateAttributeInt(name: string, value: number): boolean;
  /** Sets the content of the child at a path, and makes it if it is missing. */
  UpdateChildContent(path: string, value: string): void;
  /** Sets the content of the child at a path to a number, and makes it if it is missing. */
  UpdateChildContentInt(path: string, value: number): void;
  /** Compresses the content, into base64. */
  ZipContent(): boolean;
  /** Compresses all that is in the element, into base64. */
  ZipTree(): boolean;
}

/** Certificates and keys that many classes can use to find what they need, kept as XML. */
export class XmlCertVault extends LoggingObject {
  /** The password for the keys in the XML. Set one of your own. */
  MasterPassword: string;
  /** Adds a certificate, with its key if it has one. */
  AddCert(cert: Cert): boolean;
  /** Adds a certificate from bytes. */
  AddCertBinary(bytes: Buffer | ArrayBufferView): boolean;
  /** Adds certificates. */
  AddCertChain(chain: CertChain): boolean;
  /** Adds a certificate from encoded text. */
  AddCertEncoded(encoded: string, encoding: string): boolean;
  /** Adds a certificate from a file. */
  AddCertFile(path: string): boolean;
  /** Adds a certificate from PEM or base64. */
  AddCertString(text: string): boolean;
  /** Adds the keys and certificates of a PEM file or text. A key is kept only if its certificate stands beside it. */
  AddPemFile(pathOrText: string, password: string): boolean;
  /** Adds the keys and certificates of a `Pfx`. */
  AddPfx(pfx: Pfx): boolean;
  /** Adds the keys and certificates in the bytes of a PFX file. */
  AddPfxBinary(bytes: Buffer | ArrayBufferView, password: string): boolean;
  /** Adds the keys and certificates of a PFX file in encoded text. */
  AddPfxEncoded(encoded: string, encoding: string, password: string): boolean;
  /** Adds the keys and certificates of a PFX file. */
  AddPfxFile(path: string, password: string): boolean;
  /** All of it as XML. */
  GetXml(): string | null;
  /** Loads the XML of `GetXml`. */
  LoadXml(text: string): boolean;
  /** Loads the XML of `GetXml` from a file. */
  LoadXmlFile(path: string): boolean;
  /** Writes all of it to a file, as XML. */
  SaveXml(path: string): boolean;
}

/**
 * Checks the signatures of an XML text. Name the key that you expect with `SetPublicKey`: the one in the signature
 * proves only that the text is whole.
 * - The first key that you set for a signature after a check replaces all that checked it before, also a secret.
 */
export class XmlDSig extends LoggingObject {
  /** Folders, with ";" between, where signed files are sought. */
  ExternalRefDirs: string;
  /** Passes over signed things that are not in the text. */
  IgnoreExternalRefs: boolean;
  /** How many things the signature covers. */
  readonly NumReferences: number;
  /** The number of signatures. */
  readonly NumSignatures: number;
  /**
   * Why the last thing did not fit: 1 it was changed, 2 external data is missing, 3 no such index, 4 nothing says
   * which object is meant, 5 it was not found, or more than once, or has no canonical form, 99 another reason.
   */
  readonly RefFailReason: number;
  /** Which signature is meant, from 0. */
  Selector: number;
  /** The canonical form of the element with an id: see `CanonicalizeXml`. */
  CanonicalizeFragment(xml: string, fragmentId: string, method: string, prefixList: string, withComments: boolean): string | null;
  /** The canonical form of XML, by the method `C14N` or `EXCL_C14N`. */
  CanonicalizeXml(xml: string, method: string, withComments: boolean): string | null;
  /** Appends the certificates in the signature, in base64. Only the first is the signer's. */
  GetCerts(out: StringArray): boolean;
  /** What the signature says about its key. */
  GetKeyInfo(): Xml | null;
  /** The key in the signature. Anybody can make one. */
  GetPublicKey(): PublicKey | null;
  /** Whether a signed thing is not in the text. */
  IsReferenceExternal(index: number): boolean;
  /**
   * Loads a signed XML text, which must be as it came: `Xml` changes the white space, and that breaks signatures. A
   * path won't do.
   */
  LoadSignature(xml: string): boolean;
  /** Loads signed XML from a `BinData`. */
  LoadSignatureBd(xml: BinData): boolean;
  /** Loads signed XML from a `StringBuilder`. */
  LoadSignatureSb(xml: StringBuilder): boolean;
  /** What is signed, such as `#id`. Read that element, in the text that was checked. */
  ReferenceUri(index: number): string | null;
  /** The secret key that you expect, from encoded text. `utf-8` takes the text itself. */
  SetHmacKey(key: string, encoding: string): boolean;
  /**
   * The public key that you expect, for the signature that `Selector` means now. It stays when another text is
   * loaded.
   */
  SetPublicKey(key: PublicKey): boolean;
  /** The bytes of a signed thing that is not in the text. They stay when another text is loaded. */
  SetRefDataBd(index: number, bytes: BinData): boolean;
  /** The file of a signed thing that is not in the text. It stays when another text is loaded. */
  SetRefDataFile(index: number, path: string): boolean;
  /** The text of a signed thing that is not in the text. It stays when another text is loaded. */
  SetRefDataSb(index: number, text: StringBuilder, charset: string): boolean;
  /** Looks for certificates in a vault. */
  UseCertVault(vault: XmlCertVault): boolean;
  /** Whether a signed thing is unchanged. */
  VerifyReferenceDigest(index: number): boolean;
  /** Whether the signature is valid, and with `verifyReferenceDigests` also all that it covers. */
  VerifySignature(verifyReferenceDigests: boolean): boolean;
}

/**
 * Signs XML: say what is signed and where the signature goes, give a key, then `CreateXmlDSig`.
 * - References and objects stay for the next document. If other things are signed there, take a new `XmlDSigGen`.
 */
export class XmlDSigGen extends LoggingObject {
  /**
   * Words that change details: `IndentedSignature`, `CompactSignedXml`, `NoXmlShorthand`, `EmptyTypeAttrs`,
   * `KeepSigningTime`, `LocalSigningTime`, `FullLocalSigningTime`, `OmitAlreadyDefinedSigNamespace`,
   * `ForceAddEnvelopedSignatureTransform`, `TransformSignatureXPath`, `ebXmlTransform`; for names and serial
   * numbers of certificates `DnReverseOrder`, `IssuerSerialHex`, `IssuerSerialHexLower`, which stay in force for
   * the object.
   */
  Behaviors: string;
  /** The XML that tells about the key, with `KeyInfoType` `Custom`. */
  CustomKeyInfoXml: string;
  /** The prefix of `InclusiveNamespaces` elements, `ec` at first. */
  IncNamespacePrefix: string;
  /** The namespace of `InclusiveNamespaces` elements. */
  IncNamespaceUri: string;
  /** The id of the element that tells about the key. */
  KeyInfoId: string;
  /** The name of the key, with `KeyInfoType` `KeyName`. */
  KeyInfoKeyName: string;
  /**
   * What the signature tells about its key: `KeyValue`, `X509Data`, `X509Data+KeyValue`, `KeyName`, `Custom` or
   * `None`.
   */
  KeyInfoType: string;
  /** The id of the signature. */
  SigId: string;
  /** Where the signature goes: the tags from the root down, such as `Envelope|Header`. */
  SigLocation: string;
  /** 0 into `SigLocation`, as its last child, 1 behind it, 2 before it. */
  SigLocationMod: number;
  /** The prefix of the signature's elements, `ds` at first. */
  SigNamespacePrefix: string;
  /** The namespace of the signature's elements. */
  SigNamespaceUri: string;
  /** `EXCL_C14N`, as at first, or `C14N`. */
  SignedInfoCanonAlg: string;
  /** The hash of the signature, such as `sha256`. */
  SignedInfoDigestMethod: string;
  /** The id of the `SignedInfo` element. */
  SignedInfoId: string;
  /** Namespace prefixes that the canonical form of `SignedInfo` declares in any case, with blanks between. */
  SignedInfoPrefixList: string;
  /** `PKCS1-v1_5`, as at first, or `RSASSA-PSS`. */
  SigningAlg: string;
  /** The id of the element with the value of the signature. */
  SigValueId: string;
  /**
   * What the signature tells about the certificate: any of `Certificate`, `CertChain`, `IssuerSerial`,
   * `SubjectName` and `SKI`.
   */
  X509Type: string;
  /** Adds an object with this content, and signs it. */
  AddEnvelopedRef(id: string, content: StringBuilder, digestMethod: string, canonMethod: string, refType: string): boolean;
  /** Signs the bytes of a `BinData`, which are not in the text. */
  AddExternalBinaryRef(uri: string, bytes: BinData, digestMethod: string, refType: string): boolean;
  /** Signs a file, which is not in the text. */
  AddExternalFileRef(uri: string, path: string, digestMethod: string, refType: string): boolean;
  /** Signs the text of a `StringBuilder`, which is not in the text. */
  AddExternalTextRef(uri: string, text: StringBuilder, charset: string, includeBom: boolean, digestMethod: string, refType: string): boolean;
  /** Signs the XML of a `StringBuilder`, which is not in the text. */
  AddExternalXmlRef(uri: string, xml: StringBuilder, digestMethod: string, canonMethod: string, refType: string): boolean;
  /** Adds an object to the signature. `AddObjectRef` signs it. */
  AddObject(id: string, content: string, mimeType: string, encoding: string): boolean;
  /** Signs an object of `AddObject`. */
  AddObjectRef(id: string, digestMethod: string, canonMethod: string, prefixList: string, refType: string): boolean;
  /**
   * Signs the element with this id; empty: the whole document. `digestMethod` is a hash such as `sha256`,
   * `canonMethod` a canonical form such as `EXCL_C14N`. An id stands in an attribute named `Id` in any letter case,
   * or `AssertionID`, with or without a prefix.
   */
  AddSameDocRef(id: string, digestMethod: string, canonMethod: string, prefixList: string, refType: string): boolean;
  /** Adds a namespace to the signature. */
  AddSignatureNamespace(prefix: string, uri: string): boolean;
  /** What is to be signed, for somebody else who has the key. */
  ConstructSignedInfo(document: StringBuilder): string | null;
  /** Signs a document and gives it with the signature. */
  CreateXmlDSig(document: string): string | null;
  /** Signs the document in a `StringBuilder`. It stays as it was when that fails. */
  CreateXmlDSigSb(document: StringBuilder): boolean;
  /**
   * The secret key that signs, from encoded text. `utf-8` takes the text itself. Of several keys the last one
   * signs.
   */
  SetHmacKey(key: string, encoding: string): boolean;
  /** The private key that signs. */
  SetPrivateKey(key: PrivateKey): boolean;
  /** Gives an id to the `Reference` that names this URI or id. */
  SetRefIdAttr(uriOrId: string, value: string): boolean;
  /** The certificate that the signature tells about, and whose key signs if you like. */
  SetX509Cert(cert: Cert, usePrivateKey: boolean): boolean;
}

/**
 * The metadata in pictures (XMP), as XML. Many of them are arrays, also where there is one value, such as
 * `dc:title`.
 */
export class Xmp extends LoggingObject {
  /** The number of documents in the picture. */
  readonly NumEmbedded: number;
  /** New structures hold an `rdf:Description`, as at first. */
  StructInnerDescrip: boolean;
  /** Adds an array of texts, as `bag`, `seq` or `alt`. */
  AddArray(xml: Xml, arrayType: string, propName: string, values: StringArray): boolean;
  /** Names the namespace of a prefix that is not known here. */
  AddNsMapping(prefix: string, uri: string): void;
  /** Sets a property to a number. */
  AddSimpleInt(xml: Xml, propName: string, value: number): boolean;
  /** Sets a property to a text; an array gets a further one. */
  AddSimpleStr(xml: Xml, propName: string, value: string): boolean;
  /** Sets a property of a structure. */
  AddStructProp(xml: Xml, structName: string, propName: string, value: string): boolean;
  /** Adds a document to the picture. */
  Append(xml: Xml): boolean;
  /** The texts of an array. */
  GetArray(xml: Xml, propName: string): StringArray | null;
  /** A document by its index. Changes to it are saved with the picture. */
  GetEmbedded(index: number): Xml | null;
  /** A property as XML. */
  GetProperty(xml: Xml, propName: string): Xml | null;
  /** The number in a property; -1 when it is missing. */
  GetSimpleInt(xml: Xml, propName: string): number;
  /** The text in a property. */
  GetSimpleStr(xml: Xml, propName: string): string | null;
  /** The names in a structure. */
  GetStructPropNames(xml: Xml, structName: string): StringArray | null;
  /** The text in a property of a structure. */
  GetStructValue(xml: Xml, structName: string, propName: string): string | null;
  /** Loads a picture, JPEG or TIFF. */
  LoadAppFile(path: string): boolean;
  /** Loads a picture from bytes, as `jpg` or `tiff`. */
  LoadFromBuffer(bytes: Buffer | ArrayBufferView, fileType: string): boolean;
  /** An empty document, for `Append`. */
  NewXmp(): Xml | null;
  /** Removes all documents. */
  RemoveAllEmbedded(): boolean;
  /** Removes an array. */
  RemoveArray(xml: Xml, propName: string): boolean;
  /** Forgets a prefix of `AddNsMapping`. */
  RemoveNsMapping(prefix: string): void;
  /** Removes a property. */
  RemoveSimple(xml: Xml, propName: string): boolean;
  /** Removes a structure. */
  RemoveStruct(xml: Xml, structName: string): boolean;
  /** Removes a property of a structure. */
  RemoveStructProp(xml: Xml, structName: string, propName: string): boolean;
  /** Writes the picture to a file. */
  SaveAppFile(path: string): boolean;
  /** The picture as bytes, if it was loaded from bytes; one from a file is saved with `SaveAppFile`. */
  SaveToBuffer(): Bytes;
}

/**
 * Zip archives: add files and data, then `WriteZip`; or `OpenZip`, then `Unzip`.
 * - Of a link, what it leads to is packed, folders as well. One that another program has packed as such comes out
 *   as a file that holds its path.
 * - Access rights are not kept: a program that comes out has to be made executable again.
 * - What is added under the name of an entry stands beside that entry: delete the old one first.
 * - While `WriteZip` runs, the entries refuse changes. Afterwards the old `ZipEntry` objects name nothing: ask for
 *   new ones.
 */
export class Zip extends ReportingObject {
  /** Set it to true to end the call that runs on this object now, for example in a task. */
  AbortCurrent: boolean;
  /** The folder that relative paths to add start from. */
  AppendFromDir: string;
  /** `GetEntryByName` looks at the letter case. */
  CaseSensitive: boolean;
  /** It is only stored: files here have no mark that tells whether they were backed up. */
  ClearArchiveAttribute: boolean;
  /** Extracted files can be written, whatever the archive says. */
  ClearReadOnlyAttr: boolean;
  /** The comment of the archive. */
  Comment: string;
  /** The password for reading encrypted entries. `EncryptPassword` is tried, too. */
  DecryptPassword: string;
  /** Files are added without their folders. Of several with one name, all but the first get a number. */
  DiscardPaths: boolean;
  /**
   * 4: entries are encrypted by AES when the archive is written; 0: new ones are not, while those of an opened
   * archive stay as they are. Set `EncryptPassword`, too. Opening an archive that holds data sets it to what that
   * has.
   */
  Encryption: number;
  /** The bits of the AES key: 128, as at first, 192 or 256. */
  EncryptKeyLength: number;
  /** The password for writing. It encrypts nothing until `Encryption` or `PasswordProtect` is set. */
  EncryptPassword: string;
  /** The number of entries that are files. */
  readonly FileCount: number;
  /** The path that `WriteZip` writes to. */
  FileName: string;
  /** Whether the archive has errors. One that has any does not open. */
  readonly HasZipFormatErrors: boolean;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** Passes over files that may not be read, as at first. */
  IgnoreAccessDenied: boolean;
  /** The number of entries, files and folders. */
  readonly NumEntries: number;
  /** The code page of names that are not marked as UTF-8. */
  OemCodePage: number;
  /** Extracting replaces files that are there, as at first. The methods of `ZipEntry` always do. */
  OverwriteExisting: boolean;
  /** Encrypts entries in the old way, which all programs read and anybody can break. Better set `Encryption`. */
  PasswordProtect: boolean;
  /** Is put before the names of files that are added. */
  PathPrefix: string;
  /** What `PercentDone` counts to: 100, or up to 100000 for finer steps. */
  PercentDoneScale: number;
  /** The charset of passwords in the old encryption. */
  PwdProtCharset: string;
  /** Where an archive is written before it replaces itself. */
  TempDir: string;
  /** Marks the entries as text. Their bytes stay as they are. */
  TextFlag: boolean;
  /** New entries are compressed by `ZipxDefaultAlg`. Not all programs can read them. */
  Zipx: boolean;
  /** `deflate`, `bzip2`, `lzma` or `ppmd`. */
  ZipxDefaultAlg: string;
  /** Files with this ending are stored without compression. */
  AddNoCompressExtension(extension: string): void;
  /** The same as `AppendCompressed`, from base64. Plain data in base64 goes to `AppendDataEncoded`. */
  AppendBase64(name: string, encoded: string): ZipEntry | null;
  /** Adds the bytes of a `BinData`. */
  AppendBd(name: string, bytes: BinData): ZipEntry | null;
  /** Adds data that is compressed already (raw deflate), as `ZipEntry.Copy` gives it. */
  AppendCompressed(name: string, deflated: Buffer | ArrayBufferView): ZipEntry | null;
  /** Adds bytes. */
  AppendData(name: string, bytes: Buffer | ArrayBufferView): ZipEntry | null;
  /** Adds data that is given as encoded text. */
  AppendDataEncoded(name: string, encoding: string, encoded: string): ZipEntry | null;
  /**
   * Adds the files that fit the pattern, to be read when the archive is written. A folder stands for all that lies
   * in it. The relative pattern `docs/*` keeps `docs/` in the names; a folder or an absolute path doesn't.
   */
  AppendFiles(pattern: string, recurse: boolean): boolean;
  /** `AppendFiles` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AppendFilesAsync(pattern: string, recurse: boolean): Task;
  /**
   * The same as `AppendFiles`. `saveExtraPath` keeps the folders of the full path in the names; `archiveOnly`
   * leaves nothing out here.
   */
  AppendFilesEx(pattern: string, recurse: boolean, saveExtraPath: boolean, archiveOnly: boolean, includeHidden: boolean, includeSystem: boolean): boolean;
  /** `AppendFilesEx` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AppendFilesExAsync(pattern: string, recurse: boolean, saveExtraPath: boolean, archiveOnly: boolean, includeHidden: boolean, includeSystem: boolean): Task;
  /** The same as `AppendCompressed`, from hex. Plain data in hex goes to `AppendDataEncoded`. */
  AppendHex(name: string, encoded: string): ZipEntry | null;
  /** The same as `AppendFiles`, for several patterns. */
  AppendMultiple(patterns: StringArray, recurse: boolean): boolean;
  /** `AppendMultiple` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AppendMultipleAsync(patterns: StringArray, recurse: boolean): Task;
  /** Adds an empty entry, to be filled. */
  AppendNew(name: string): ZipEntry | null;
  /** Adds an empty folder. */
  AppendNewDir(name: string): ZipEntry | null;
  /** Adds one file, or a folder without what lies in it. */
  AppendOneFileOrDir(path: string, saveExtraPath: boolean): boolean;
  /** `AppendOneFileOrDir` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AppendOneFileOrDirAsync(path: string, saveExtraPath: boolean): Task;
  /** Adds a text in UTF-8. */
  AppendString(name: string, text: string): ZipEntry | null;
  /** Adds a text in the given charset. */
  AppendString2(name: string, text: string, charset: string): ZipEntry | null;
  /** Adds the entries of another archive. */
  AppendZip(path: string): boolean;
  /** Closes the archive. */
  CloseZip(): void;
  /** Removes an entry. The archive on disk changes with the next `WriteZip`. */
  DeleteEntry(entry: ZipEntry): boolean;
  /** Folders of this name are not added. */
  ExcludeDir(name: string): void;
  /** Extracts all into a folder. */
  Extract(directory: string): boolean;
  /** `Extract` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ExtractAsync(directory: string): Task;
  /** Extracts all files into one folder, without theirs. */
  ExtractInto(directory: string): boolean;
  /** Extracts the entries that fit the pattern. */
  ExtractMatching(directory: string, pattern: string): boolean;
  /** Extracts the entries that are newer than the files on disk, or are not there. */
  ExtractNewer(directory: string): boolean;
  /** The first entry. `ZipEntry.NextEntry` goes on from there. */
  FirstEntry(): ZipEntry | null;
  /** The first entry that fits the pattern. */
  FirstMatchingEntry(pattern: string): ZipEntry | null;
  /** All entries as XML. */
  GetDirectoryAsXML(): string | null;
  /** An entry by its `EntryID`. */
  GetEntryByID(id: number): ZipEntry | null;
  /** An entry by its index. */
  GetEntryByIndex(index: number): ZipEntry | null;
  /** An entry by its name. */
  GetEntryByName(name: string): ZipEntry | null;
  /** The patterns of `SetExclusions`. */
  GetExclusions(): StringArray | null;
  /** Adds an empty entry at the end, whatever the index. */
  InsertNew(name: string, index: number): ZipEntry | null;
  /** Whether files with this ending are stored without compression. */
  IsNoCompressExtension(extension: string): boolean;
  /** Whether the archive at the path has the old encryption. AES is not seen. */
  IsPasswordProtected(path: string): boolean;
  /** Begins an empty archive, for a path that `WriteZip` will write to. */
  NewZip(path: string): boolean;
  /** Opens an archive in a `BinData`. `FileName` stays as it is. */
  OpenBd(bytes: BinData): boolean;
  /** Opens an archive in memory. `FileName` stays as it is. */
  OpenFromByteData(bytes: Buffer | ArrayBufferView): boolean;
  /** Opens an archive in memory. `FileName` stays as it is. */
  OpenFromMemory(bytes: Buffer | ArrayBufferView): boolean;
  /** Opens an archive. */
  OpenZip(path: string): boolean;
  /** `OpenZip` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  OpenZipAsync(path: string): Task;
  /**
   * Adds these entries to the archive at the path, without writing it anew. Where it has one of the same name, most
   * programs go on extracting that.
   */
  QuickAppend(path: string): boolean;
  /** `QuickAppend` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  QuickAppendAsync(path: string): Task;
  /** Files with this ending are compressed again; `*`: all. */
  RemoveNoCompressExtension(extension: string): void;
  /** From 0, no compression, to 9, the smallest; 6 at first. */
  SetCompressionLevel(level: number): void;
  /** Files that fit one of these patterns are not added. */
  SetExclusions(patterns: StringArray): void;
  /** The password for reading and writing. */
  SetPassword(password: string): void;
  /** Extracts all, however large, into a folder and gives the number of files; -1 also if a name leads out of it. */
  Unzip(directory: string): number;
  /** `Unzip` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  UnzipAsync(directory: string): Task;
  /** Extracts all files into one folder, without theirs, and gives their number, or -1. */
  UnzipInto(directory: string): number;
  /** `UnzipInto` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  UnzipIntoAsync(directory: string): Task;
  /** Extracts the entries that fit the pattern, and gives their number, or -1. */
  UnzipMatching(directory: string, pattern: string, verbose: boolean): number;
  /** `UnzipMatching` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  UnzipMatchingAsync(directory: string, pattern: string, verbose: boolean): Task;
  /** The same as `UnzipMatching`, without the folders. */
  UnzipMatchingInto(directory: string, pattern: string, verbose: boolean): number;
  /** `UnzipMatchingInto` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  UnzipMatchingIntoAsync(directory: string, pattern: string, verbose: boolean): Task;
  /** Extracts the entries that are newer than the files on disk, or are not there, and gives their number, or -1. */
  UnzipNewer(directory: string): number;
  /** `UnzipNewer` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  UnzipNewerAsync(directory: string): Task;
  /** Whether `DecryptPassword` opens the first encrypted entry. */
  VerifyPassword(): boolean;
  /** Appends the archive to a `BinData`. */
  WriteBd(out: BinData): boolean;
  /** `WriteBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  WriteBdAsync(out: BinData): Task;
  /** The archive as bytes. */
  WriteToMemory(): Bytes;
  /** `WriteToMemory` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  WriteToMemoryAsync(): Task;
  /**
   * Writes the archive to `FileName` and goes on with it. A program in front of an opened archive stays. A file
   * that `OpenZip` could not read, or that others have changed since, is not replaced: begin with `NewZip` if it
   * shall be.
   */
  WriteZip(): boolean;
  /** `WriteZip` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  WriteZipAsync(): Task;
  /** Writes the archive to `FileName` and closes it. */
  WriteZipAndClose(): boolean;
  /** `WriteZipAndClose` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  WriteZipAndCloseAsync(): Task;
}

/** The checksum CRC-32, as Zip uses it. Half of the numbers are negative: `crc >>> 0` is what other programs show. */
export class ZipCrc extends ReportingObject {
  /** Begins the checksum of data that comes in pieces. */
  BeginStream(): void;
  /** The checksum of bytes. */
  CalculateCrc(bytes: Buffer | ArrayBufferView): number;
  /** The checksum of a `BinData`. */
  CrcBd(bytes: BinData): number;
  /** The checksum of the text in a `StringBuilder`. */
  CrcSb(text: StringBuilder, charset: string): number;
  /** The checksum of a text. */
  CrcString(text: string, charset: string): number;
  /** The checksum of all pieces so far. */
  EndStream(): number;
  /** The checksum of a file; 0 when it can't be read. */
  FileCrc(path: string): number;
  /** `FileCrc` as a task, which only `Run` starts, not `await`. `GetResultInt()` gives the result. */
  FileCrcAsync(path: string): Task;
  /** Adds a piece. */
  MoreData(bytes: Buffer | ArrayBufferView): void;
  /** A checksum as 8 digits in hex. */
  ToHex(crc: number): string | null;
}

/** An entry of a Zip archive. */
export class ZipEntry extends ReportingObject {
  /** The comment of the entry. */
  Comment: string;
  /** Its size in the archive; -1 from 2 GB on. */
  readonly CompressedLength: number;
  /** Its size in the archive. */
  readonly CompressedLength64: number;
  /** From 0, no compression, to 9, the smallest. What must be stored as it is needs `CompressionMethod` 0. */
  CompressionLevel: number;
  /** 0 stored, 8 deflate, 12 bzip2, 14 LZMA, 98 PPMd. */
  CompressionMethod: number;
  /** The checksum of its data, as `ZipCrc` gives it. */
  readonly Crc: number;
  /** The bits of its AES key; 0: no AES. */
  readonly EncryptionKeyLen: number;
  /** A number that stays the same when other entries come and go. */
  readonly EntryID: number;
  /** 0 in an opened archive, 1 a file on disk, 2 in memory, 4 a folder. */
  readonly EntryType: number;
  /** When it was last changed, such as `Tue, 20 Jan 2026 10:00:00 GMT`. */
  FileDateTimeStr: string;
  /** Its name in the archive, with the folders. */
  FileName: string;
  /** The bytes of its name in hex. */
  readonly FileNameHex: string;
  /** Milliseconds between two calls of `AbortCheck`; 0: it is never called. */
  HeartbeatMs: number;
  /** Whether it is encrypted by AES. */
  readonly IsAesEncrypted: boolean;
  /** Whether it is a folder. */
  readonly IsDirectory: boolean;
  /** Whether it is marked as text. */
  TextFlag: boolean;
  /** The size of its data; -1 from 2 GB on. */
  readonly UncompressedLength: number;
  /** The size of its data. */
  readonly UncompressedLength64: number;
  /** Appends bytes to its data. */
  AppendData(bytes: Buffer | ArrayBufferView): boolean;
  /** `AppendData` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AppendDataAsync(bytes: Buffer | ArrayBufferView): Task;
  /** Appends text to its data. */
  AppendString(text: string, charset: string): boolean;
  /** `AppendString` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  AppendStringAsync(text: string, charset: string): Task;
  /**
   * The bytes as they lie in the archive, for `Zip.AppendCompressed`; where `CompressionMethod` is 0, for
   * `AppendData`.
   */
  Copy(): Bytes;
  /** The same as `Copy`, in base64. */
  CopyToBase64(): string | null;
  /** The same as `Copy`, in hex. */
  CopyToHex(): string | null;
  /** Extracts it into a folder, with its path. */
  Extract(directory: string): boolean;
  /** `Extract` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ExtractAsync(directory: string): Task;
  /** Extracts it into a folder, without its path. */
  ExtractInto(directory: string): boolean;
  /** `ExtractInto` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  ExtractIntoAsync(directory: string): Task;
  /** When it was last changed. */
  GetDt(): QxDateTime | null;
  /** Its data. */
  Inflate(): Bytes;
  /** `Inflate` as a task, which only `Run` starts, not `await`. `GetResultBytes()` gives the result. */
  InflateAsync(): Task;
  /** The next entry. */
  NextEntry(): ZipEntry | null;
  /** The next entry that fits the pattern. */
  NextMatchingEntry(pattern: string): ZipEntry | null;
  /** Replaces its data by bytes. */
  ReplaceData(bytes: Buffer | ArrayBufferView): boolean;
  /** Replaces its data by text. */
  ReplaceString(text: string, charset: string): boolean;
  /** Sets when it was last changed. */
  SetDt(time: QxDateTime): void;
  /** Appends its data to a `BinData`. */
  UnzipToBd(out: BinData): boolean;
  /** `UnzipToBd` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  UnzipToBdAsync(out: BinData): Task;
  /** Appends its text to a `StringBuilder`. `lineEnds`: 0 as they are, 1 LF, 2 CR LF. */
  UnzipToSb(lineEnds: number, charset: string, out: StringBuilder): boolean;
  /** `UnzipToSb` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  UnzipToSbAsync(lineEnds: number, charset: string, out: StringBuilder): Task;
  /** Writes its data into a stream. */
  UnzipToStream(out: Stream): boolean;
  /** `UnzipToStream` as a task, which only `Run` starts, not `await`. `GetResultBool()` gives the result. */
  UnzipToStreamAsync(out: Stream): Task;
  /** Its text in the given charset. `lineEnds`: 0 as they are, 1 LF, 2 CR LF. */
  UnzipToString(lineEnds: number, charset: string): string | null;
  /** `UnzipToString` as a task, which only `Run` starts, not `await`. `GetResultString()` gives the result. */
  UnzipToStringAsync(lineEnds: number, charset: string): Task;
}
