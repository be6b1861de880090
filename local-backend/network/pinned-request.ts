// A request whose connection goes to exactly the address that was checked: the name is not looked up a second time.
import { type ClientRequest, request as httpRequest } from 'node:http';
import { request as httpsRequest, type RequestOptions } from 'node:https';
import type { TcpNetConnectOpts } from 'node:net';

export interface ResolvedAddress {
  address: string;
  family: number;
}

/** The request as it is to be sent; `end()` sends it. TLS verifies the name in the URL, whatever the address. */
export function pinnedRequest(
  url: URL,
  { address, family }: ResolvedAddress,
  options: RequestOptions = {},
): ClientRequest {
  const send = url.protocol === 'https:' ? httpsRequest : httpRequest;
  const pinned: RequestOptions & Pick<TcpNetConnectOpts, 'autoSelectFamily'> = {
    ...options,
    // A connection kept from an earlier request may lead to another address.
    agent: false,
    autoSelectFamily: false,
    family,
    lookup: (_host, _options, found) => found(null, address, family),
  };
  return send(url, pinned);
}
