import { lookup as systemLookup } from 'node:dns';
import type { LookupFunction } from 'node:net';
import ipaddr from 'ipaddr.js';
import { PublicAssetError } from './PublicAssetError';

const translatedIpv4 = ipaddr.parseCIDR('64:ff9b::/96') as [ipaddr.IPv6, number];
const globalIpv6 = ipaddr.parseCIDR('2000::/3') as [ipaddr.IPv6, number];
const proxyFakeIps = ipaddr.parseCIDR('198.18.0.0/15') as [ipaddr.IPv4, number];

/** Private, loopback, link-local and every other address that is not one of the public internet. */
export function isPrivateOrLocalIp(text: string): boolean {
  if (!ipaddr.isValid(text)) return true;
  const address = innerIpv4(ipaddr.process(text));
  if (address.range() !== 'unicast') return true;
  // "Unicast" also covers unassigned blocks, among them the deprecated form ::127.0.0.1.
  return address instanceof ipaddr.IPv6 && !address.match(globalIpv6);
}

/** Networks without IPv4 reach it through addresses that hold the IPv4 address in their last bytes. */
function innerIpv4(address: ipaddr.IPv4 | ipaddr.IPv6): ipaddr.IPv4 | ipaddr.IPv6 {
  const isTranslated = address instanceof ipaddr.IPv6 && address.match(translatedIpv4);
  return isTranslated ? new ipaddr.IPv4(address.toByteArray().slice(12)) : address;
}

/**
 * Local proxy tools resolve every name to a fake address in this reserved block and forward the connection. Refusing it
 * would stop their users from saving anything.
 */
function isProxyFakeIp(text: string): boolean {
  const address = ipaddr.process(text);
  return address instanceof ipaddr.IPv4 && address.match(proxyFakeIps);
}

const isReachable = ({ address }: { address: string }): boolean =>
  !isPrivateOrLocalIp(address) || isProxyFakeIp(address);

/**
 * A DNS lookup for connections that returns public addresses only. The connection uses exactly the checked addresses,
 * which prevents DNS rebinding.
 */
export const lookUpPublic =
  (lookup: typeof systemLookup = systemLookup): LookupFunction =>
  (name, options, callback) => {
    lookup(name, { ...options, all: true }, (error, found) => {
      if (error) return callback(error, []);
      const addresses = found.filter(isReachable);
      const [first] = addresses;
      if (!first) return callback(new PublicAssetError('address_not_public'), []);
      if (options.all) callback(null, addresses);
      else callback(null, first.address, first.family);
    });
  };
