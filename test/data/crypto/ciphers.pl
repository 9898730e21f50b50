#!/usr/bin/perl
# Prints the second half of ciphers.txt, from CryptX (libcryptx-perl) and OpenSSL.
use strict;
use warnings;
use Crypt::AuthEnc::ChaCha20Poly1305 'chacha20poly1305_encrypt_authenticate';
use Crypt::AuthEnc::GCM 'gcm_encrypt_authenticate';
use Crypt::Stream::ChaCha;
use Crypt::Stream::RC4;
use Digest::SHA 'sha256_hex';
use File::Temp;
require "Crypt/Mode/$_.pm" for qw(ECB CBC CFB OFB CTR);

sub bytes { join '', map { chr($_ & 255) } 0 .. $_[0] - 1 }

sub row {
  my ($cipher, $mode, $key, $iv, $text, $result, @more) = @_;
  $result = length $result > 32 ? 'sha256 ' . sha256_hex($result) : unpack 'H*', $result;
  print join("\t", $cipher, $mode, "[$key]", $iv =~ /^\d+$/ ? "[$iv]" : $iv, "[$text]", $result, @more), "\n";
}

for (['aes', 'AES', 16, 16, 24, 32], ['twofish', 'Twofish', 16, 16, 24, 32], ['des', 'DES', 8, 8], ['des', 'DES_EDE', 8, 24],
  ['blowfish2', 'Blowfish', 8, 16, 56]) {
  my ($name, $peer, $block, @keys) = @$_;
  my ($iv, $full) = (bytes($block), 'f' x (2 * $block - 1) . '0');  # the count runs over
  for my $n (@keys) {
    my $key = bytes($n);
    row($name, 'ecb', $n, '', 333, Crypt::Mode::ECB->new($peer)->encrypt(bytes(333), $key));
    row($name, 'cbc', $n, $block, 1000, Crypt::Mode::CBC->new($peer)->encrypt(bytes(1000), $key, $iv));
    row($name, 'cfb', $n, $block, 999, Crypt::Mode::CFB->new($peer)->encrypt(bytes(999), $key, $iv));
    row($name, 'ofb', $n, $block, 77, Crypt::Mode::OFB->new($peer)->encrypt(bytes(77), $key, $iv));
    row($name, 'ctr', $n, $full, 1001, Crypt::Mode::CTR->new($peer, 1)->encrypt(bytes(1001), $key, pack 'H*', $full));
  }
}
for my $peer (['aes', 'AES'], ['twofish', 'Twofish']) {
  for ([16, 12, 0, 0], [32, 12, 13, 1], [24, 8, 20, 255], [16, 60, 300, 256], [32, 16, 16, 5000]) {
    my ($key, $iv, $aad, $text) = @$_;
    my ($result, $tag) = gcm_encrypt_authenticate($$peer[1], map { bytes($_) } @$_);
    row($$peer[0], 'gcm', $key, $iv, $text, $result, 'aad', "[$aad]", 'tag', unpack('H*', $tag));
  }
}
for ([0, 0], [13, 1], [16, 64], [300, 5000]) {
  my ($aad, $text) = @$_;
  my ($result, $tag) = chacha20poly1305_encrypt_authenticate(bytes(32), bytes(12), bytes($aad), bytes($text));
  row('chacha20', 'aead', 32, 12, $text, $result, 'aad', "[$aad]", 'tag', unpack('H*', $tag));
}
for ([16, 63], [32, 1000], [32, 3000]) {
  my ($key, $text) = @$_;
  row('chacha20', 'cbc', $key, 12, $text, Crypt::Stream::ChaCha->new(bytes($key), bytes(12), 7, 20)->crypt(bytes($text)), 'count', 7);
}
row('arc4', 'cbc', $_, '', 1000, Crypt::Stream::RC4->new(bytes($_))->crypt(bytes(1000))) for 5, 16, 32;
for ([16, 'rc2-cbc', 128], [5, 'rc2-40-cbc', 40], [8, 'rc2-64-cbc', 64]) {
  my ($key, $name, $bits) = @$_;
  my $file = File::Temp->new;
  print $file bytes(1000);
  $file->flush;
  my ($k, $v) = map { unpack 'H*', bytes($_) } $key, 8;
  row('rc2', 'cbc', $key, 8, 1000, scalar `openssl enc -provider legacy -provider default -$name -K $k -iv $v -in $file`, 'effective', $bits);
}
