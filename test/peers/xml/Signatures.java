// Java's XML signatures as a peer.
//   verify HMAC-KEY FILE...   prints for each file whether all its signatures hold under the keys that they carry
//   sign FILE KEY CERT METHOD CANON OUT ...   signs the element "body" and the whole document, once for each six
import java.io.*;
import java.nio.file.*;
import java.security.*;
import java.security.cert.*;
import java.security.spec.PKCS8EncodedKeySpec;
import java.util.*;
import javax.crypto.spec.SecretKeySpec;
import javax.xml.crypto.*;
import javax.xml.crypto.dsig.*;
import javax.xml.crypto.dsig.dom.*;
import javax.xml.crypto.dsig.keyinfo.*;
import javax.xml.crypto.dsig.spec.*;
import javax.xml.parsers.DocumentBuilderFactory;
import javax.xml.transform.TransformerFactory;
import javax.xml.transform.dom.DOMSource;
import javax.xml.transform.stream.StreamResult;
import org.w3c.dom.*;

public class Signatures {
  static final XMLSignatureFactory factory = XMLSignatureFactory.getInstance("DOM");

  static Document load(String file) throws Exception {
    Document document = DocumentBuilderFactory.newDefaultNSInstance().newDocumentBuilder().parse(new File(file));
    NodeList all = document.getElementsByTagName("*");
    for (int i = 0; i < all.getLength(); i++) {
      Element element = (Element) all.item(i);
      for (String name : List.of("Id", "ID")) if (element.hasAttribute(name)) element.setIdAttribute(name, true);
    }
    return document;
  }

  static Key keyOf(KeyInfo info, String hmacKey) throws Exception {
    if (info == null) return new SecretKeySpec(hmacKey.getBytes(), "HMAC");
    if (info.getContent().get(0) instanceof KeyValue value) return value.getPublicKey();
    for (Object item : ((X509Data) info.getContent().get(0)).getContent())
      if (item instanceof X509Certificate cert) return cert.getPublicKey();
    throw new KeyException("no key");
  }

  static boolean verify(String file, String hmacKey) throws Exception {
    NodeList all = load(file).getElementsByTagNameNS(XMLSignature.XMLNS, "Signature");
    boolean valid = all.getLength() > 0;
    for (int i = 0; i < all.getLength(); i++) {
      XMLSignature signature = factory.unmarshalXMLSignature(new javax.xml.crypto.dom.DOMStructure(all.item(i)));
      DOMValidateContext context = new DOMValidateContext(keyOf(signature.getKeyInfo(), hmacKey), all.item(i));
      context.setProperty("org.jcp.xml.dsig.secureValidation", false); // which forbids SHA-1 and files
      context.setBaseURI(new File(file).toURI().toString());
      valid &= factory.unmarshalXMLSignature(context).validate(context);
    }
    return valid;
  }

  static void sign(String file, String keyFile, String certFile, String method, String canon, String out) throws Exception {
    PublicKey publicKey = CertificateFactory.getInstance("X.509").generateCertificate(new FileInputStream(certFile)).getPublicKey();
    byte[] der = Base64.getMimeDecoder().decode(Files.readString(Path.of(keyFile)).replaceAll("-.*-", ""));
    PrivateKey key = KeyFactory.getInstance(publicKey.getAlgorithm()).generatePrivate(new PKCS8EncodedKeySpec(der));
    List<Reference> references = new ArrayList<>();
    for (String uri : List.of("#body", "")) {
      List<Transform> transforms = List.of(factory.newTransform(Transform.ENVELOPED, (TransformParameterSpec) null),
          factory.newTransform(canon, (TransformParameterSpec) null));
      references.add(factory.newReference(uri, factory.newDigestMethod(DigestMethod.SHA512, null), transforms, null, null));
    }
    SignedInfo info = factory.newSignedInfo(factory.newCanonicalizationMethod(canon, (C14NMethodParameterSpec) null),
        factory.newSignatureMethod(method, null), references);
    KeyInfoFactory keys = factory.getKeyInfoFactory();
    Document document = load(file);
    factory.newXMLSignature(info, keys.newKeyInfo(List.of(keys.newKeyValue(publicKey))))
        .sign(new DOMSignContext(key, document.getDocumentElement()));
    TransformerFactory.newInstance().newTransformer().transform(new DOMSource(document), new StreamResult(new File(out)));
  }

  public static void main(String[] a) throws Exception {
    if (a[0].equals("sign")) {
      for (int i = 1; i < a.length; i += 6) sign(a[i], a[i + 1], a[i + 2], a[i + 3], a[i + 4], a[i + 5]);
      return;
    }
    for (int i = 2; i < a.length; i++) {
      try {
        System.out.println(verify(a[i], a[1]));
      } catch (Exception e) {
        System.out.println(e.toString().replace('\n', ' '));
      }
    }
  }
}
