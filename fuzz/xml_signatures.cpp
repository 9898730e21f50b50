// A text from outside, verified and signed.
#include "core/object/ref.h"
#include "fuzz.h"
#include "xml/signature/cls_xml_dsig.h"
#include "xml/signature/cls_xml_dsig_gen.h"

using namespace tolvane;

// Uses one text twice: first as a signed document whose signatures are verified, then as a
// document that gets an HMAC signature over itself and an added object. Neither result is looked
// at.
FUZZ(xml_signatures, const uint8_t* data, size_t size) {
  XString text, signedText;
  text.appendUtf8N(reinterpret_cast<const char*>(data), size);
  if (!hasPart(text.view(), "<")) return;  // it could name a file
  const auto dsig = Ref<ClsXmlDSig>::adopt(ClsXmlDSig::createNew());
  dsig->LoadSignature(XString(text.getUtf8()));
  // Three signatures at most, since the input decides how many there are and each is verified
  // twice.
  for (int32_t i = 0; i < std::min(dsig->get_NumSignatures(), 3); ++i) {
    // The selector has to be set before the two calls that verify.
    dsig->put_Selector(i);
    dsig->VerifySignature(true);
    dsig->VerifySignature(false);
  }

  const auto gen = Ref<ClsXmlDSigGen>::adopt(ClsXmlDSigGen::createNew());
  const XString none, digest("sha256");
  gen->put_SigLocation(XString("r|e"));
  gen->put_SigLocationMod(int32_t(size % 3));
  gen->put_Behaviors(XString("OmitAlreadyDefinedSigNamespace,TransformSignatureXPath,ebXmlTransform"));
  gen->SetHmacKey(XString("00"), XString("hex"));
  gen->AddSameDocRef(none, digest, none, none, none);
  gen->AddObject(XString("o"), text, none, none);
  // Refers by its id to the object added just before, so both have to say "o".
  gen->AddObjectRef(XString("o"), digest, none, none, none);
  gen->CreateXmlDSig(text, signedText);
}
