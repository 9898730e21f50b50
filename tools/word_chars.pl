#!/usr/bin/env perl
# Writes src/text/word_chars.inc, the characters beyond ASCII that words consist of:  perl tools/word_chars.pl
#
# They are letters, marks, digits and connectors. Scripts that put no spaces between their words are left out, since a
# word is not to be told from its neighbours there.
use strict;
use feature 'unicode_strings';
no warnings;
use FindBin;

my ($inside, @borders) = (0);
for (0x80 .. 0x1ffff) {
  my $c = chr;
  next if $c =~ /[\p{Cn}\p{Cs}\p{Co}]/;    # nothing stands there, so the neighbours decide
  my $is_word = $c =~ /\w/ && $c !~ /[\p{Han}\p{Hiragana}\p{Katakana}\p{Thai}\p{Lao}\p{Khmer}\p{Myanmar}]/ ? 1 : 0;
  next if $is_word == $inside;
  push @borders, $_;
  $inside = $is_word;
}

open my $out, '>', "$FindBin::Bin/../src/text/word_chars.inc" or die;
print $out "// Written by tools/word_chars.pl: where runs of such characters begin and end, in turn.\n";
printf $out "constexpr uint32_t kWordBorders[%d] = {\n", scalar @borders;
while (my @row = splice @borders, 0, 13) {
  print $out '    ', join(' ', map { sprintf '0x%04X,', $_ } @row), "\n";
}
print $out "};\n";
