// For ES modules: import { Xml } from 'tolvane'. They cannot learn the names from a native module, so here they stand.
import tolvane from './index.js';

export default tolvane;
export const {
  Asn, AuthAws, AuthAzureSAS, AuthAzureStorage, AuthUtil, BinData, Bz2, Cert, CertChain, CertStore, Charset,
  Compression, Crypt2, Csr, Csv, Dh, DirTree, Dsa, DtObj, Ecc, FileAccess, Global, Gzip, Hashtable, HtmlToText,
  HtmlToXml, JavaKeyStore, JsonArray, JsonObject, Jwe, Jws, Jwt, Log, Ntlm, OAuth1, Pem, Pfx, PrivateKey, Prng,
  PublicKey, QxDateTime, Rsa, SecureString, Stream, StringArray, StringBuilder, StringTable, Tar, Task, TaskChain,
  TrustedRoots, UnixCompress, Url, Xml, XmlCertVault, XmlDSig, XmlDSigGen, Xmp, Zip, ZipCrc, ZipEntry,
} = tolvane;
