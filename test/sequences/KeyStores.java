// Says what Java finds in key stores: for each line "TYPE PATH" that comes in, one with its entries. Password: pw.
import java.io.*;
import java.security.*;
import java.security.cert.Certificate;
import java.util.*;

class KeyStores {
  static String end(byte[] bytes) {
    String text = Base64.getEncoder().encodeToString(bytes);
    return text.substring(Math.max(text.length() - 24, 0));
  }

  public static void main(String[] args) throws Exception {
    BufferedReader in = new BufferedReader(new InputStreamReader(System.in));
    for (String line; (line = in.readLine()) != null;) {
      String[] words = line.split(" ", 2);
      List<String> found = new ArrayList<>();
      try (InputStream file = new FileInputStream(words[1])) {
        KeyStore store = KeyStore.getInstance(words[0]);
        store.load(file, "pw".toCharArray());
        for (String alias : Collections.list(store.aliases())) {
          Certificate[] chain = store.getCertificateChain(alias);
          if (chain == null && store.isCertificateEntry(alias)) chain = new Certificate[] {store.getCertificate(alias)};
          if (store.isKeyEntry(alias)) {
            Key key = store.getKey(alias, "pw".toCharArray());
            found.add(chain == null ? "secret " + end(key.getEncoded()) : "key " + end(chain[0].getPublicKey().getEncoded()));
          }
          for (Certificate each : chain == null ? new Certificate[0] : chain) found.add("certificate " + end(each.getEncoded()));
        }
      } catch (Exception e) {
        found.add(e.toString().replace('\n', ' '));
      }
      System.out.println(String.join(",", found));
    }
  }
}
