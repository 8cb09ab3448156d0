import { type NetworkInterfaceInfo, networkInterfaces } from 'node:os';

/** The addresses at which the host can be reached, by people and by the extensions of its own agent processes. */
export interface HostAddresses {
  /** The base address for the host's own child processes. */
  endpoint: string;
  lanUrl: string;
  /** Empty if this machine has no address in that network. */
  tailscaleUrl: string;
}

type Interfaces = NodeJS.Dict<NetworkInterfaceInfo[]>;

const LOOPBACK = ['127.0.0.1', '::1'];
/** The addresses that mean "listen everywhere". The second one includes IPv4. */
const WILDCARDS = ['0.0.0.0', '::'];
/** The usual interfaces of a machine's own network. Others may belong to a virtual machine or a tunnel. */
const LIKELY_INTERFACES = ['en0', 'en1', 'wlan0', 'eth0'];
const UNLIKELY_INTERFACE = /^(bridge|utun|lo)/;

/** `host` must be the address to which the host is bound, because a name might lead its agents to somebody else. */
export function hostAddresses(host: string, port: number, interfaces: Interfaces = networkInterfaces()): HostAddresses {
  const endpoint = address(WILDCARDS.includes(host) ? ownAddress(host, interfaces) : host, port);
  if (LOOPBACK.includes(host)) return { endpoint, lanUrl: endpoint, tailscaleUrl: '' };
  const outward = Object.keys(interfaces).map((name) => ({ name, addresses: outwardAddresses(interfaces[name]) }));
  const likely = LIKELY_INTERFACES.map((name) => outwardAddresses(interfaces[name])[0]).find(Boolean);
  const other = outward.find(({ name, addresses }) => !UNLIKELY_INTERFACE.test(name) && addresses.length > 0);
  const outside = likely ?? other?.addresses[0];
  const tailscale = outward
    .flatMap(({ addresses }) => addresses)
    .filter((found) => found.startsWith('100.'))
    .at(-1);
  return {
    endpoint,
    lanUrl: outside === undefined ? endpoint : address(outside, port),
    tailscaleUrl: tailscale === undefined ? '' : address(tailscale, port),
  };
}

/** Returns the address at which processes on this machine reach a host that listens everywhere. */
function ownAddress(host: string, interfaces: Interfaces): string {
  // Where IPv6 is switched off, a host can still listen on "::".
  const hasNewer = Object.values(interfaces).some((addresses) => addresses?.some((found) => found.address === '::1'));
  return host === '::' && hasNewer ? '::1' : '127.0.0.1';
}

function outwardAddresses(addresses: NetworkInterfaceInfo[] = []): string[] {
  return addresses.filter(({ family, internal }) => family === 'IPv4' && !internal).map((found) => found.address);
}

function address(host: string, port: number): string {
  return `http://${host.includes(':') ? `[${host}]` : host}:${port}`;
}
