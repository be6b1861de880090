/** A failure that the user mends by giving a media provider a key, or another one. */
export interface ProviderCredentialError {
  code:
    | 'media_provider_credential_required'
    | 'media_provider_credential_invalid'
    | 'media_provider_access_denied';
  message: string;
}

/**
 * An underscore counts as part of a word, so the bare credential_required doesn't match inside a
 * longer code; the media_provider_ ones are spelled out for that.
 */
const CODE =
  /\b(?:credential_required|media_provider_(?:credential_required|credential_invalid|access_denied|http_401|http_403))\b/i;

const REQUIRED: ProviderCredentialError = {
  code: 'media_provider_credential_required',
  message: '此服务需要密钥，请先在设置中填写。',
};
const INVALID: ProviderCredentialError = {
  code: 'media_provider_credential_invalid',
  message: '密钥无效或已过期，请在设置中更新。',
};
const DENIED: ProviderCredentialError = {
  code: 'media_provider_access_denied',
  message: '此密钥没有使用该模型的权限，请检查服务账户。',
};
/**
 * Holds a key, in lower case, for each code that CODE can match; one added there needs its line
 * here, or the error goes unrecognised.
 */
const BY_CODE: ReadonlyMap<string, ProviderCredentialError> = new Map([
  ['credential_required', REQUIRED],
  ['media_provider_credential_required', REQUIRED],
  ['media_provider_credential_invalid', INVALID],
  ['media_provider_http_401', INVALID],
  ['media_provider_access_denied', DENIED],
  ['media_provider_http_403', DENIED],
]);

export function mediaProviderCredentialError(error: unknown): ProviderCredentialError | undefined {
  const text = error instanceof Error ? error.message : typeof error === 'string' ? error : '';
  // The first code in the text decides. "Failed: MEDIA_PROVIDER_HTTP_403" is lowered to
  // media_provider_http_403 and gives DENIED, whose own code is media_provider_access_denied.
  const code = CODE.exec(text)?.[0].toLowerCase();
  return code === undefined ? undefined : BY_CODE.get(code);
}
