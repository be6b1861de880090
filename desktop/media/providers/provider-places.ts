// Hosts to which uploads and keys may go beyond the address that the user saved.

/** Where references of the provider with two regions go up first. */
export const UPLOAD_REGIONS = [
  {
    api: 'dashscope.aliyuncs.com',
    services: 'cn-beijing.maas.aliyuncs.com',
    endpoint: 'https://dashscope.aliyuncs.com',
  },
  {
    api: 'dashscope-intl.aliyuncs.com',
    services: 'ap-southeast-1.maas.aliyuncs.com',
    endpoint: 'https://dashscope-intl.aliyuncs.com',
  },
];
export const UPLOAD_STORAGE_DOMAIN = 'aliyuncs.com';
/** Films of "veo" are fetched with the key from here only. */
export const VEO_DOMAIN = 'googleapis.com';

/** By whole labels: "evil" in front of a domain is another domain. */
export function isWithin(host: string, domain: string): boolean {
  return host === domain || host.endsWith(`.${domain}`);
}
