# What dkimpy says of the messages in a JSON text, and the same messages as it signs them.
import base64, json, sys
import dkim

asked = json.load(sys.stdin)
key, record = asked['key'].encode(), b'v=DKIM1; k=rsa; p=' + asked['public'].encode()

def verified(message):
    try:
        return dkim.verify(base64.b64decode(message), dnsfunc=lambda name, timeout=5: record)
    except dkim.DKIMException:
        return False

def signed(message, header, body, algorithm, length):
    message = base64.b64decode(message)
    field = dkim.sign(message, b'k', b'a.test', key, canonicalize=(header.encode(), body.encode()),
                      signature_algorithm=algorithm.encode(), length=length)
    return base64.b64encode(field + message).decode()

print(json.dumps({'verified': [verified(m) for m in asked.get('verify', [])],
                  'signed': [signed(*s) for s in asked.get('sign', [])]}))
