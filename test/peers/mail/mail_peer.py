"""Python's own mail package, for python_email_test.cpp.

    mail_peer.py make DIR       writes messages N.eml, and beside each what it holds as N.txt
    mail_peer.py describe DIR   writes a .txt for each .eml
"""
import pathlib
import sys
from email import message_from_bytes, policy
from email.message import EmailMessage

NAMES = ['plain.txt', 'Grüße an "Jürgen"; 6" pipe.pdf', '日本語の名前.png', 'a, b (1).txt', 'x' * 90 + '.txt',
         'long name with ümlauts ' * 5 + '.doc']
TEXTS = [('iso-8859-1', 'Grüße\n'), ('utf-8', 'Grüße 日本 – 😀\n'), ('iso-2022-jp', '日本語\n'), ('koi8-r', 'Привет\n'),
         ('us-ascii', 'From here\n.dots\n\n' + 'long ' * 300 + '\n  trailing \n')]
PEOPLE = ['Joe <joe@a.test>', '"Doe, Joe \\"JD\\"" <a@b.test>, Jürgen Müller <j@c.test>', '日本 <x@d.test>, plain@e.test']


def describe(part, out, depth=0):
    kind = part.get_content_type()
    line = ['  ' * depth + kind, part.get_filename() or '']
    if part.get_content_maintype() == 'multipart' and part.is_multipart():
        out.append('|'.join(line))
        for child in part.iter_parts():
            describe(child, out, depth + 1)
        return
    if part.get_content_maintype() == 'text' and part.get_content_disposition() != 'attachment':
        line.append(part.get_content().replace('\r\n', '\n').rstrip('\n').replace('\n', '\\n'))
    elif part.get_content_maintype() != 'message':
        data = part.get_payload(decode=True) or b''
        line.append((data.replace(b'\r\n', b'\n') if part.get_content_maintype() == 'text' else data).hex())
    out.append('|'.join(line))


def describe_file(path):
    message = message_from_bytes(path.read_bytes(), policy=policy.default)
    defects = [repr(d) for part in message.walk() for d in part.defects]
    people = [f'{a.display_name}|{a.addr_spec}' for field in ('From', 'To') if field in message
              for a in message[field].addresses]
    out = [str(message['Subject'] or ''), *people, *defects]
    describe(message, out)
    path.with_suffix('.txt').write_text('\n'.join(out) + '\n', encoding='utf-8')


def make(folder):
    count = 0
    for rules in (policy.default, policy.SMTP, policy.SMTP.clone(cte_type='7bit', max_line_length=998)):
        for index, name in enumerate(NAMES):
            charset, text = TEXTS[index % len(TEXTS)]
            message = EmailMessage(policy=rules)
            message['Subject'] = 'Über ' + name
            message['From'] = PEOPLE[0]
            message['To'] = PEOPLE[index % len(PEOPLE)]
            message.set_content(text, charset=charset)
            if index % 2:
                message.add_alternative('<p>' + text, subtype='html', charset=charset)
                message.get_payload()[1].add_related(b'\x89PNG\0\r\n\n', 'image', 'png', cid='<1@a>', filename=name)
            message.add_attachment(bytes(range(256)), 'application', 'x-test', filename=name)
            message.add_attachment('Grüße\r\n', filename='attached.txt')
            (folder / f'{count}.eml').write_bytes(message.as_bytes())
            count += 1


if __name__ == '__main__':
    target = pathlib.Path(sys.argv[2])
    if sys.argv[1] == 'make':
        make(target)
    for file in target.glob('*.eml'):
        describe_file(file)
