// Makes and uses passkeys. The host has WebAuthn's JSON form, in which bytes are base64url text.
import { decodeBase64, encodeBase64 } from '../../../sdk/crypto/base64url';

export async function createPasskey(plainOptions: object): Promise<object> {
  const options = plainOptions as PublicKeyCredentialCreationOptionsJSON;
  const publicKey = {
    ...options,
    challenge: base64UrlToBytes(options.challenge),
    user: { ...options.user, id: base64UrlToBytes(options.user.id) },
    excludeCredentials: options.excludeCredentials?.map(withIdAsBytes),
  } as PublicKeyCredentialCreationOptions;
  const credential = await navigator.credentials.create({ publicKey });
  if (!(credential instanceof PublicKeyCredential)) throw new Error('No passkey was created');
  return credentialToJson(credential);
}

export async function signWithPasskey(plainOptions: object): Promise<object> {
  const options = plainOptions as PublicKeyCredentialRequestOptionsJSON;
  const publicKey = {
    ...options,
    challenge: base64UrlToBytes(options.challenge),
    allowCredentials: options.allowCredentials?.map(withIdAsBytes),
  } as PublicKeyCredentialRequestOptions;
  const credential = await navigator.credentials.get({ publicKey });
  if (!(credential instanceof PublicKeyCredential)) throw new Error('No passkey was used');
  return credentialToJson(credential);
}

function credentialToJson(credential: PublicKeyCredential): object {
  if (typeof credential.toJSON === 'function') return credential.toJSON();
  const { id, rawId, type, response } = credential;
  return {
    id,
    rawId: bytesToBase64Url(rawId),
    type,
    response: {
      clientDataJSON: bytesToBase64Url(response.clientDataJSON),
      ...(response instanceof AuthenticatorAttestationResponse && {
        attestationObject: bytesToBase64Url(response.attestationObject),
      }),
      ...(response instanceof AuthenticatorAssertionResponse && {
        authenticatorData: bytesToBase64Url(response.authenticatorData),
        signature: bytesToBase64Url(response.signature),
      }),
    },
    clientExtensionResults: credential.getClientExtensionResults(),
  };
}

function withIdAsBytes(descriptor: PublicKeyCredentialDescriptorJSON) {
  return { ...descriptor, id: base64UrlToBytes(descriptor.id) };
}

function base64UrlToBytes(text: string): Uint8Array<ArrayBuffer> {
  return new Uint8Array(decodeBase64(text));
}

function bytesToBase64Url(bytes: ArrayBuffer): string {
  return encodeBase64(new Uint8Array(bytes));
}
