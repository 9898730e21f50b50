#!/usr/bin/env python3
"""Writes src/text/codepages.inc, the character tables of the code pages:  python3 tools/codepages.py

Each page starts from a converter of this machine (Python's codecs, ICU, glibc), and the deviations that existing files
rely on are applied to it. The build doesn't run this script; it needs Python 3.11 and Debian's libicu72.

A table is a text, which src/text/code_pages.cpp reads:
  :A1    go to this code: a byte, or lead and trail byte
  20AC   the character of the current code, which then moves on by one; 4E00-4E10 is a run
  .      the current code has no character
  !A1    this code, or this run of codes, of the page that is varied has no character
  A0>20  a character that is encoded so, though the code decodes to another one; A0>0 is not encoded at all
A character that several codes decode to is encoded as the lowest one, unless the text says otherwise.
"""
import ctypes
import ctypes.util
import pathlib
import struct
import sys
import textwrap
import unicodedata

OUT = pathlib.Path(__file__).parent.parent / 'src/text/codepages.inc'


# Sources: each gives {code: character}

def python_page(codec, codes=range(1, 256)):
    page = {}
    for code in codes:
        try:
            text = (bytes([code]) if code < 256 else bytes([code >> 8, code & 255])).decode(codec)
        except UnicodeDecodeError:
            continue
        if len(text) == 1:
            page[code] = ord(text)
    return page


def icu_page(converter, codes=range(1, 256)):
    library = ctypes.util.find_library('icuuc')
    if not library:
        sys.exit('ICU is missing: apt-get install libicu72')
    version = library.rsplit('.', 1)[1]
    icu = ctypes.CDLL(library)
    error = ctypes.c_int(0)

    def call(name, result, *arguments):
        function = getattr(icu, f'{name}_{version}')
        function.restype = result
        return function(*arguments, ctypes.byref(error))

    handle = ctypes.c_void_p(call('ucnv_open', ctypes.c_void_p, converter.encode()))
    if error.value > 0:
        sys.exit(f'ICU has no converter {converter}')
    stop = ctypes.cast(getattr(icu, f'UCNV_TO_U_CALLBACK_STOP_{version}'), ctypes.c_void_p)
    call('ucnv_setToUCallBack', None, handle, stop, None, None, None)
    page, units = {}, ctypes.create_string_buffer(16)
    for code in codes:
        error.value = 0
        text = bytes([code]) if code < 256 else bytes([code >> 8, code & 255])
        if call('ucnv_toUChars', ctypes.c_int, handle, units, 8, text, len(text)) == 1 and error.value <= 0:
            page[code] = struct.unpack_from('<H', units.raw)[0]
    return page


def glibc_page(charset, codes=range(1, 256)):
    libc = ctypes.CDLL(None)
    libc.iconv_open.restype = ctypes.c_void_p
    libc.iconv.restype = ctypes.c_ssize_t
    handle = ctypes.c_void_p(libc.iconv_open(b'UTF-16LE', charset.encode()))
    if handle.value == ctypes.c_void_p(-1).value:
        sys.exit(f'iconv has no charset {charset}')
    page = {}
    for code in codes:
        text = bytes([code]) if code < 256 else bytes([code >> 8, code & 255])
        source, target = ctypes.create_string_buffer(text, len(text)), ctypes.create_string_buffer(8)
        at, left = ctypes.c_void_p(ctypes.addressof(source)), ctypes.c_size_t(len(text))
        to, room = ctypes.c_void_p(ctypes.addressof(target)), ctypes.c_size_t(8)
        libc.iconv(handle, None, None, None, None)
        done = libc.iconv(handle, *map(ctypes.byref, (at, left, to, room)))
        if done != -1 and room.value == 6:
            page[code] = struct.unpack_from('<H', target.raw)[0]
    return page


def changed(page, changes):
    """'80:20AC D5:-' sets one code and removes another; '81-84:E000' sets a run of characters."""
    for change in changes.split():
        codes, character = change.split(':')
        first, _, last = codes.partition('-')
        for step, code in enumerate(range(int(first, 16), int(last or first, 16) + 1)):
            if character == '-':
                page.pop(code, None)
            else:
                page[code] = int(character, 16) + step
    return page


# Pages of one byte a character. In the first group the bytes below 0x80 are ASCII.

MAC_ARABIC = (
    'A0-A4:F827 A6-AB:F82C AD-AF:F832 BA:F835 BC-BE:F836 C0:66D DB-DF:F839 FB-FD:F83E B0-B9:660')

ASCII_PAGES = {
    **{n: (python_page, f'cp{n}', '') for n in (437, 720, 737, 775, 850, 852, 855, 858, 860, 861, 862, 863, 865, 866,
                                                *range(1250, 1259))},
    **{28590 + n: (python_page, f'iso8859_{n}', '80:20AC') for n in (2, 3, 4, 5, 6, 8, 9)},
    708: (python_page, 'iso8859_6',
          '80:2502 81:2524 82:E9 83:E2 84:2561 85:E0 86:2562 87:E7 88:EA 89:EB 8A:E8 8B:EF 8C:EE 8D:2556 8E:2555 '
          '8F:2563 90:2551 91:2557 92:255D 93:F4 94:255C 95:255B 96:FB 97:F9 98:2510 99:2514 9A-9F:9A A0:- A1:2534 '
          'A2:252C A3:251C A4:A4 A5:2500 A6:253C A7:255E A8:255F A9:255A AA:2554 AB:2569 AD:2566 AE:AB AF:BB '
          'B0-B2:2591 B3:2560 B4:2550 B5:256C B6-B7:2567 B8-B9:2564 BA:2559 BC:2558 BD-BE:2552 C0:256B DB:2588 '
          'DC:2584 DD:258C DE:2590 DF:2580 F9:256A FA:2518 FB:250C FC:B5 FD:A3 FE:25A0 FF:A0'),
    857: (python_page, 'cp857', 'D5:F8BB E7:F8BC F2:F8BD'),
    864: (python_page, 'cp864', '9B-9C:9B 9F:9F A6-A7:F8BE FF:F8C0'),
    869: (python_page, 'cp869', '80-85:80 87:87 93-94:93'),
    874: (python_page, 'cp874', '81-84:81 86-90:86 98-9F:98 DB-DE:F8C1 FC-FF:F8C5'),
    10000: (python_page, 'mac_roman', 'BD:2126'),
    10004: (python_page, 'mac_arabic', MAC_ARABIC),
    10005: (python_page, 'mac_roman',
            '81:- 81:C5 A0-A3:F7FC A4:A4 A5:F800 A6:20AA A7-C0:F801 C1:201E C2-C4:F81B C5:5BD C6:5BC C7-C8:F81E '
            'C9:2026 CA:A0 CB:5B8 CC:5B7 CD-CE:5B5 CF:5B4 D0-D1:2013 D2-D3:201C D4-D5:2018 D6-D7:F820 D8:5BE D9:5B0 '
            'DA:5B2 DB:5B1 DC:5BB DD:5C1 DE:- DF:5B3 E0-FA:5D0 FB-FF:F822'),
    10006: (python_page, 'mac_greek', '9C:AD AF:387 FF:F8A0'),
    10007: (python_page, 'mac_cyrillic', 'A2:A2 B6:2202 FF:A4'),
    10010: (python_page, 'mac_romanian', ''),
    10017: (python_page, 'mac_cyrillic', 'FF:A4'),
    10029: (python_page, 'mac_latin2', ''),
    10079: (python_page, 'mac_iceland', 'BD:2126 DB:A4'),
    10081: (python_page, 'mac_turkish', 'BD:2126'),
    10082: (python_page, 'mac_croatian', 'BD:2126 DB:A4'),
    20127: (python_page, 'ascii', ''),
    20261: (glibc_page, 'T.61-8BIT',
            'C1:60 C2:B4 C3:5E C4:7E C5:AF C6:306 C8:308 CA:30A CB:327 CC:332 CD:30B CE:328 CF:30C'),
    20269: (glibc_page, 'ISO_6937', 'A4:24 A6:23 C1:60 C2:B4 C3:5E C4:7E C5:AF C6:306 C8:308 CA:30A CB:327 CC:332 '
            'CD:30B CE:328 CF:30C D0:2015 D5:2669'),
    20866: (python_page, 'koi8_r', ''),
    21866: (python_page, 'koi8_u', 'AE:45E BE:40E'),
    28591: (python_page, 'cp1252', ''),
    28597: (python_page, 'iso8859_7', '80:-'),
    28603: (python_page, 'iso8859_13', ''),
    28605: (python_page, 'iso8859_15', ''),
    38598: (python_page, 'iso8859_8', ''),
}

OTHER_PAGES = {
    37: (python_page, 'cp037', ''),
    500: (python_page, 'cp500', ''),
    870: (icu_page, 'ibm-870_P100-1995', ''),
    875: (python_page, 'cp875', 'DC:- E1:- EC-ED:- FC-FD:-'),
    1026: (python_page, 'cp1026', ''),
    1047: (icu_page, 'ibm-1047_P100-1995', ''),
    1140: (python_page, 'cp1140', ''),
    **{n: (icu_page, f'ibm-{n}_P100-1997', '') for n in range(1141, 1150)},
    10021: (python_page, 'tis_620', '7F:- 80:AB 81:BB 82:2026 83-87:E48 88-8C:E48 8D-8E:201C 8F:E4D 91:2022 92:E31 '
            '93:E47 94-97:E34 98-9C:E48 9D-9E:2018 A0:A0 DB:FEFF DC:200B DD-DE:2013 EE:2122 FA:AE FB:A9'),
    20105: (python_page, 'ascii', '24:A4 7E:203E'),
    20106: (glibc_page, 'DIN_66003', ''),
    20107: (glibc_page, 'SEN_850200_C', ''),
    20108: (glibc_page, 'NS_4551-2', ''),
    20273: (python_page, 'cp273', 'BC:AF'),
    **{20000 + n: (icu_page, f'ibm-{n}_P100-1995', '') for n in (277, 278, 280, 284, 285, 290, 297, 871)},
    20420: (icu_page, 'ibm-420_X120-1999', ''),
    20423: (glibc_page, 'CP423', '6A:7C 74:A0 AF:3C3 BA:3C2 CA:AD CC:E2'),
    20424: (python_page, 'cp424', ''),
    20838: (icu_page, 'ibm-838_P100-1995', ''),
    20880: (glibc_page, 'CP880', '41:A0 45:454 55:45E 64:404 6A:7C 73:AD 74:40E 79:60 A1:7E C0:7B D0:7D'),
    20905: (glibc_page, 'CP905', '41:A0 9D:B8 B0:2D9 B7:B7'),
    20924: (icu_page, 'ibm-1047_P100-1995',
            '4A:DD 6A:160 9D:17E 9F:20AC B0:A2 B7-B8:152 B9:- BA:AC BB:161 BE:17D'),
    21025: (icu_page, 'ibm-1025_P100-1995', ''),
}


def single_byte_page(ascii_page, source, name, changes):
    page = changed(source(name), changes)
    if ascii_page:
        page = {code: character for code, character in page.items() if code >= 0x80}
    encode = {character: code for code, character in sorted(page.items())}     # the highest byte of a character
    if name == 'ascii' and ascii_page:
        encode[0xA0] = 0x20
    return page, encode


# Pages with pairs of bytes

def pairs_of(leads, trails):
    return [lead << 8 | trail for lead in leads for trail in trails]


def sjis_to_euc(code):
    """Row and column of the Japanese standard, moved up to 0xA1A1; 0xF0xx to 0xF9xx stay as they are."""
    lead, trail = code >> 8, code & 255
    if 0xF0 <= lead <= 0xF9:
        return code
    if lead >= 0xFA:
        place = (lead - 0xFA) * 188 + trail - (0x40 if trail < 0x7F else 0x41)
        if place < 28:
            return 0xFCF1 + place if place < 10 else 0xFCFC + place - 21
        return (0xF9 + (place - 28) // 94) << 8 | 0xA1 + (place - 28) % 94
    row = (lead - (0x70 if lead < 0xA0 else 0xB0)) * 2 - (trail < 0x9F)
    column = trail - (0x7E if trail >= 0x9F else 0x20 if trail >= 0x80 else 0x1F)
    return (row << 8 | column) + 0x8080


def korean_johab():
    page = python_page('johab', pairs_of(range(0x84, 0xFA), range(0x31, 0xFF)))
    del page[0x8441]
    for code, character in page.items():
        if 0x3131 <= character <= 0x318E:               # letters on their own: the conjoining forms
            page[code] = ord(unicodedata.normalize('NFKD', chr(character)))
    page[0xDAD4] = 0x115F
    finals = [final for final in range(2, 30) if final != 18]
    page.update({0x8440 + final: 0x11A8 + n for n, final in enumerate(finals)})
    return changed(page, 'D831-D87E:E000 D891-D8FE:E04E')


# What Mac Japanese encodes differently from 932: runs of characters, with the code of the first one
MAC_JAPANESE = (
    '2116:869B 2121:869D 2160-2169:859F 2170-2179:85B3 221F:8841 222E:8840 22BF:8842 2460-2473:8540 3231:874D 3232:8750 '
    '3239:874B 32A4-32A8:8793 3303:87A7 330D:87B0 3314:87A2 3318:87A9 3322:87A0 3323:87B2 3326:87B3 3327:87AB 332B:87B5 '
    '3336:87A8 333B:87B4 3349:879F 334A:87AD 334D:87A1 3351:87AC 3357:87AF 337B:87E8 337C:87E7 337D:87E6 337E:87E5 '
    '338E:864A 338F:864C 339C:8640 339D:8642 339E:8648 33A1:8646 33C4:864D 33CD:869C')


def first_wins(pairs):
    page = {}
    for key, value in pairs:
        page.setdefault(key, value)
    return page


def multi_byte_pages():
    """{number: (decode, encode)}"""
    high = pairs_of(range(0x81, 0xFF), range(0x40, 0xFF))
    katakana = {byte: 0xFEC0 + byte for byte in range(0xA1, 0xE0)}
    japanese = {0x80: 0x80, 0xA0: 0xF8F0, 0xFD: 0xF8F1, 0xFE: 0xF8F2, 0xFF: 0xF8F3}
    all_sjis = python_page('cp932', pairs_of(range(0x81, 0xFD), range(0x40, 0xFD)))
    sjis = changed(dict(all_sjis), '8790-8792:- 8795-8797:- 879A-879C:- ED40-EEFC:- FA4A-FA54:- FA58-FA5B:-')
    all_big5 = icu_page('windows-950-2000', high)
    big5 = changed(dict(all_big5), 'A2A4-A2A7:- A2CC:- A2CE:- F9FA-F9FD:-')
    # Other programs write second codes of some characters, so they are read.
    second_codes = {932: all_sjis, 950: all_big5, 51932: {sjis_to_euc(code): u for code, u in all_sjis.items()}}
    hangul = icu_page('windows-949-2000', high)
    euc = [(sjis_to_euc(code), character) for code, character in sjis.items()]
    euc += [(0x8E00 | byte, character) for byte, character in katakana.items()]
    euc.sort(key=lambda pair: (0xE000 <= pair[1] < 0xF900, pair[0]))        # of a shared code: the real character
    pages = {
        932: ({**katakana, **japanese}, sjis.items(), {0xA0: 0x20, 0xA5: 0x5C}),
        936: ({0x80: 0x20AC, 0xFF: 0xF8F5}, icu_page('windows-936-2000', high).items(), {0xA0: 0x20}),
        949: ({0x80: 0x80, 0xFF: 0xF8F7}, hangul.items(), {0xA0: 0x20}),
        950: ({0x80: 0x80, 0xFF: 0xF8F8}, big5.items(), {0xA0: 0x20}),
        1361: ({byte: byte for byte in range(0x80, 0x84)}, korean_johab().items(), {}),
        51932: (japanese, euc, {0xA0: 0x20, 0xA5: 0x5C}),
        51949: ({0x80: 0x80, 0xFF: 0xF8F7},
                [(code, character) for code, character in hangul.items() if code >= 0xA1A1 and code & 255 >= 0xA1],
                {0xA0: 0x20}),
    }
    expected = {932: 9206, 936: 23940, 949: 17236, 950: 19710, 1361: 17252, 51932: 9269, 51949: 8414}
    result = {}
    for number, (bytes_, pairs, encode_only) in pages.items():
        pairs = pairs if number == 51932 else sorted(pairs)
        if len(pairs) != expected[number]:
            sys.exit(f'{number} has {len(pairs)} pairs instead of {expected[number]}')
        second = sorted(second_codes.get(number, {}).items())
        encode = first_wins([*encode_only.items(),
                             *((u, c) for c, u in [*sorted(bytes_.items()), *pairs, *second])])
        result[number] = ({**bytes_, **dict(second), **first_wins(pairs)}, encode)

    # What has no place in it takes four bytes, or is one of the few pairs beyond U+FFFF: src/text/gb18030.cpp.
    chinese = {0x80: 0x20AC, **glibc_page('GB18030', pairs_of(range(0x81, 0xFF), range(0x40, 0xFF)))}
    result[54936] = (chinese, first_wins((u, code) for code, u in sorted(chinese.items()) if code > 255))

    mac = dict(result[932][1])
    for character in (0xA5, 0x2211, 0xF8F0, 0xF8F1, 0xF8F2, 0xF8F3):
        del mac[character]
    mac.update({0xA0: 0xA0, 0xA9: 0xFD, 0x2122: 0xFE})
    replaced = changed({}, MAC_JAPANESE)
    assert len(replaced) == 81
    mac.update(replaced)
    result[10001] = ({code: character for character, code in sorted(mac.items(), reverse=True) if code >= 0x80}, mac)
    return result


# The text form

def runs(values):
    """[1, 2, 3, 7] as [(1, 3), (7, 7)]"""
    found = []
    for value in values:
        if found and found[-1][1] + 1 == value:
            found[-1][1] = value
        else:
            found.append([value, value])
    return found


def ranges(values):
    return [f'{first:X}' if first == last else f'{first:X}-{last:X}' for first, last in runs(values)]


def spelled(page, base=({}, {})):
    decode, encode = page
    new = {code: character for code, character in decode.items() if base[0].get(code) != character}
    gone = sorted(set(base[0]) - set(decode))
    words = ['!' + words for words in ranges(gone)]
    at = None
    for first, last in runs(sorted(new)):
        words += ['.'] * (first - at) if at and first - at < 5 and not base[0] else [f':{first:X}']
        words += ranges([new[code] for code in range(first, last + 1)])
        at = last + 1

    # What a reader finds without further word: the lowest code of each character, and the exceptions of the base
    def lowest(codes):
        return first_wins((character, code) for code, character in sorted(codes.items()))
    natural, base_natural = lowest(decode), lowest(base[0])
    natural.update({u: code for u, code in base[1].items() if code != base_natural.get(u)})
    words += [f'{character:X}>{encode.get(character, 0):X}' for character in sorted({*natural, *encode})
              if encode.get(character, 0) != natural.get(character, 0)]
    return ' '.join(words)


def main():
    pages = {number: single_byte_page(True, *source) for number, source in ASCII_PAGES.items()}
    pages.update({number: single_byte_page(False, *source) for number, source in OTHER_PAGES.items()})
    for number in (1256, 28596):        # Arabic pages without digits of their own
        pages[number][1].update({zero + digit: 0x30 + digit for zero in (0x660, 0x6F0) for digit in range(10)})
    pages.update(multi_byte_pages())
    bases = {10001: 932, 51949: 949, 54936: 936}
    lines = ['// Written by tools/codepages.py, which explains the form.\n'
             '// Number, the page that it is a variant of, whether the bytes below 0x80 are ASCII, characters\n']
    for number in sorted(pages):
        base = bases.get(number, 0)
        rows = textwrap.wrap(spelled(pages[number], pages[base] if base else ({}, {})), 110, break_on_hyphens=False)
        lines.append('{%d, %d, %s,\n%s},\n' % (number, base, str(number not in OTHER_PAGES).lower(),
                                              '\n'.join(f' "{row} "' for row in rows)))
    OUT.write_text(''.join(lines))
    print(f'{OUT}: {len(pages)} pages, {OUT.stat().st_size} bytes')


main()
