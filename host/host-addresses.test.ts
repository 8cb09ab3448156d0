/*
 * Checks which addresses a host gives out, using fixed interface lists so that the machine's own
 * network can't change the results.
 */
import type { NetworkInterfaceInfo } from 'node:os';
import { expect, test } from 'vitest';
import { hostAddresses } from './host-addresses.ts';

function at(address: string, internal = false): NetworkInterfaceInfo[] {
  // `::1` gets this family too, which does no harm: it is internal, and is looked up by address
  // alone.
  return [{ address, internal, family: 'IPv4', netmask: '', mac: '', cidr: null }];
}

const home = {
  lo: at('127.0.0.1', true),
  docker0: at('172.17.0.1'),
  tun0: at('100.101.102.103'),
  eth0: at('192.168.1.20'),
};

// With only `bridge0` facing outward, `lanUrl` falls back to the endpoint.
test.each([
  ['127.0.0.1', home, 'http://127.0.0.1:1', 'http://127.0.0.1:1', ''],
  ['::1', home, 'http://[::1]:1', 'http://[::1]:1', ''],
  ['0.0.0.0', home, 'http://127.0.0.1:1', 'http://192.168.1.20:1', 'http://100.101.102.103:1'],
  ['::', { lo: at('::1', true), bridge0: at('10.0.0.1') }, 'http://[::1]:1', 'http://[::1]:1', ''],
  // IPv6 is switched off.
  ['::', { lo: at('127.0.0.1', true) }, 'http://127.0.0.1:1', 'http://127.0.0.1:1', ''],
])(
  'a host that listens on %s is found by others and by its own agents',
  (host, interfaces, endpoint, lanUrl, tailscaleUrl) => {
    expect(hostAddresses(host, 1, interfaces)).toEqual({ endpoint, lanUrl, tailscaleUrl });
  },
);
