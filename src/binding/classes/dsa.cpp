#include "binding/frame/wrap.h"
#include "crypto/dsa/cls_dsa.h"

namespace tolvane::binding {

struct JsDsa : Bind<ClsDsa> {
  static constexpr Row rows[] = {
      prop<&ClsDsa::get_GroupSize, &ClsDsa::put_GroupSize>("GroupSize"),
      prop<&ClsDsa::get_Hash, &ClsDsa::put_Hash>("Hash"),
      prop<&ClsDsa::get_HexG>("HexG"),
      prop<&ClsDsa::get_HexP>("HexP"),
      prop<&ClsDsa::get_HexQ>("HexQ"),
      prop<&ClsDsa::get_HexX>("HexX"),
      prop<&ClsDsa::get_HexY>("HexY"),
      prop<&ClsDsa::get_Signature, &ClsDsa::put_Signature>("Signature"),
      method<&ClsDsa::FromDer>("FromDer"),
      method<&ClsDsa::FromDerFile>("FromDerFile"),
      method<&ClsDsa::FromEncryptedPem>("FromEncryptedPem"),
      method<&ClsDsa::FromPem>("FromPem"),
      method<&ClsDsa::FromPublicDer>("FromPublicDer"),
      method<&ClsDsa::FromPublicDerFile>("FromPublicDerFile"),
      method<&ClsDsa::FromPublicPem>("FromPublicPem"),
      method<&ClsDsa::FromXml>("FromXml"),
      method<&ClsDsa::GenKey>("GenKey"),
      method<&ClsDsa::GenKeyFromParamsDer>("GenKeyFromParamsDer"),
      method<&ClsDsa::GenKeyFromParamsDerFile>("GenKeyFromParamsDerFile"),
      method<&ClsDsa::GenKeyFromParamsPem>("GenKeyFromParamsPem"),
      method<&ClsDsa::GenKeyFromParamsPemFile>("GenKeyFromParamsPemFile"),
      method<&ClsDsa::GetEncodedHash>("GetEncodedHash"),
      method<&ClsDsa::GetEncodedSignature>("GetEncodedSignature"),
      method<&ClsDsa::LoadText>("LoadText"),
      method<&ClsDsa::SaveText>("SaveText"),
      method<&ClsDsa::SetEncodedHash>("SetEncodedHash"),
      method<&ClsDsa::SetEncodedSignature>("SetEncodedSignature"),
      method<&ClsDsa::SetEncodedSignatureRS>("SetEncodedSignatureRS"),
      method<&ClsDsa::SetKeyExplicit>("SetKeyExplicit"),
      method<&ClsDsa::SetPubKeyExplicit>("SetPubKeyExplicit"),
      method<&ClsDsa::SignHash>("SignHash"),
      method<&ClsDsa::ToDer>("ToDer"),
      method<&ClsDsa::ToDerFile>("ToDerFile"),
      method<&ClsDsa::ToEncryptedPem>("ToEncryptedPem"),
      method<&ClsDsa::ToPem>("ToPem"),
      method<&ClsDsa::ToPublicDer>("ToPublicDer"),
      method<&ClsDsa::ToPublicDerFile>("ToPublicDerFile"),
      method<&ClsDsa::ToPublicPem>("ToPublicPem"),
      method<&ClsDsa::ToXml>("ToXml"),
      method<&ClsDsa::Verify>("Verify"),
      answer<&ClsDsa::VerifyKey>("VerifyKey"),
  };
};
static const Register<JsDsa> registration("Dsa");

}  // namespace tolvane::binding
