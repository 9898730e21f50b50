# The real bounces that flufl.bounce is tested with, and whom it takes for the recipient of each.
import json, os
import flufl.bounce
from email import message_from_bytes

folder = os.path.join(os.path.dirname(flufl.bounce.__file__), 'tests/data')
found = {}
for name in sorted(os.listdir(folder)):
    if name.endswith('.txt'):
        with open(os.path.join(folder, name), 'rb') as file:
            text = file.read()
        temporary, permanent = flufl.bounce.all_failures(message_from_bytes(text))
        found[name] = [text.decode('latin-1'), [address.decode('latin-1').lower() for address in temporary | permanent]]
print(json.dumps(found))
