#!/usr/bin/env perl
# Writes src/text/case_pairs.inc, the case mappings between single UTF-16 units:  perl tools/case_pairs.pl
#
# They are those of Unicode 5.0 for the alphabets with two cases. Later versions turn Georgian letters into capitals
# that most fonts lack.
use strict;
use feature 'unicode_strings';
use FindBin;

my (@lower, @upper);
for (0 .. 0x2af, 0x370 .. 0x58f, 0x10a0 .. 0x10ff, 0x1e00 .. 0x1fff, 0x2100 .. 0x218f, 0x2c00 .. 0x2d2f, 0xff00 .. 0xffef) {
  my $c = chr;
  next unless $c =~ /\p{Present_In: 5.0}/;
  push @lower, [$_, ord lc $c] if $c =~ /\p{Lu}/ && lc $c ne $c && lc $c =~ /\p{Present_In: 5.0}/;
  my ($capital) = grep { length == 1 } uc $c, ucfirst $c;    # the title-case form where the capital is several letters
  push @upper, [$_, ord $capital] if $c =~ /\p{Ll}/ && defined $capital && $capital ne $c && $capital =~ /\p{Present_In: 5.0}/;
}

open my $out, '>', "$FindBin::Bin/../src/text/case_pairs.inc" or die;
print $out "// Written by tools/case_pairs.pl.\n";
for (['kLowerPairs', @lower], ['kUpperPairs', @upper]) {
  my ($name, @pairs) = @$_;
  printf $out "constexpr uint16_t %s[%d][2] = {\n", $name, scalar @pairs;
  while (my @row = splice @pairs, 0, 7) {
    print $out '    ', join(' ', map { sprintf '{0x%04X, 0x%04X},', @$_ } @row), "\n";
  }
  print $out "};\n";
}
