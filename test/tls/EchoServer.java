// Sends back every line, in every version from SSL 3.0 on and with every cipher suite. Its arguments are a port and the
// folder of the certificates. After the line "renegotiate" it begins a new handshake.
import java.io.*;
import java.net.*;
import java.nio.file.*;
import java.security.*;
import java.security.cert.*;
import java.security.spec.*;
import java.util.*;
import javax.net.ssl.*;

public class EchoServer {
  public static void main(String[] arguments) throws Exception {
    Security.setProperty("jdk.tls.disabledAlgorithms", "");
    Security.setProperty("jdk.tls.legacyAlgorithms", "");
    KeyStore store = KeyStore.getInstance("PKCS12");
    store.load(null, null);
    for (String name : new String[] {"RSA", "EC"}) {
      Path folder = Path.of(arguments[1]);
      String pem = Files.readString(folder.resolve(name.toLowerCase() + ".key")).replaceAll("-----.*-----|\\s", "");
      Key key = KeyFactory.getInstance(name).generatePrivate(new PKCS8EncodedKeySpec(Base64.getDecoder().decode(pem)));
      try (InputStream in = Files.newInputStream(folder.resolve(name.toLowerCase() + ".pem"))) {
        java.security.cert.Certificate cert = CertificateFactory.getInstance("X.509").generateCertificate(in);
        store.setKeyEntry(name, key, new char[0], new java.security.cert.Certificate[] {cert});
      }
    }
    KeyManagerFactory keys = KeyManagerFactory.getInstance("PKIX");
    keys.init(store, new char[0]);
    SSLContext context = SSLContext.getInstance("TLS");
    context.init(keys.getKeyManagers(), null, null);
    InetAddress loopback = InetAddress.getByName("127.0.0.1");
    SSLServerSocket server = (SSLServerSocket) context.getServerSocketFactory().createServerSocket(
        Integer.parseInt(arguments[0]), 50, loopback);
    server.setEnabledProtocols(new String[] {"SSLv3", "TLSv1", "TLSv1.1", "TLSv1.2"});
    server.setEnabledCipherSuites(server.getSupportedCipherSuites());
    while (true) {
      SSLSocket socket = (SSLSocket) server.accept();
      socket.setTcpNoDelay(true);
      new Thread(() -> serve(socket)).start();
    }
  }

  static void serve(SSLSocket socket) {
    try (socket) {
      BufferedReader in = new BufferedReader(new InputStreamReader(socket.getInputStream(), "latin1"));
      OutputStream out = socket.getOutputStream();
      for (String line; (line = in.readLine()) != null;) {
        if (line.equals("renegotiate"))
          socket.startHandshake();
        out.write((line + "\n").getBytes("latin1"));
      }
    } catch (IOException e) {
      System.err.println(e);
    }
  }
}
