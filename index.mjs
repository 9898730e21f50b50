// For ES modules: import { Xml } from 'tolvane'. They cannot learn the names from a native module, so here they stand.
import tolvane from './index.js';

export default tolvane;
export const {
  Asn, Atom, AuthAws, AuthAzureAD, AuthAzureSAS, AuthAzureStorage, AuthGoogle, AuthUtil, BinData, Bounce, Bz2, Cache,
  Cert, CertChain, CertStore, Charset, Compression, Crypt2, Csr, Csv, Dh, DirTree, Dkim, Dsa, DtObj, Ecc, Email,
  EmailBundle, FileAccess, Ftp2, Global, Gzip, Hashtable, HtmlToText, HtmlToXml, Http, HttpRequest, HttpResponse,
  Imap, JavaKeyStore, JsonArray, JsonObject, Jwe, Jws, Jwt, Log, MailMan, Mailboxes, MessageSet, Mht, Mime, Ntlm,
  OAuth1, OAuth2, Pem, Pfx, PrivateKey, Prng, PublicKey, QxDateTime, Rest, Rsa, Rss, SFtp, SFtpDir, SFtpFile, Scp,
  SecureString, ServerSentEvent, Socket, Spider, Ssh, SshKey, SshTunnel, Stream, StringArray, StringBuilder,
  StringTable, Tar, Task, TaskChain, TrustedRoots, UnixCompress, Upload, Url, WebSocket, Xml, XmlCertVault, XmlDSig,
  XmlDSigGen, Xmp, Zip, ZipCrc, ZipEntry,
} = tolvane;
