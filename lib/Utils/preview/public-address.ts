import { BlockList, isIP } from 'node:net'

/** Loopback, private, link-local, multicast and reserved ranges. */
const NOT_PUBLIC_V4 = [
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.0.0.0/24',
  '192.0.2.0/24',
  '192.168.0.0/16',
  '198.18.0.0/15',
  '198.51.100.0/24',
  '203.0.113.0/24',
  '224.0.0.0/3',
]
const PUBLIC_V6 = '2000::/3'
const NOT_PUBLIC_V6 = ['2001::/23', '2001:db8::/32', '2002::/16']
/** Prefixes that embed an IPv4 address: IPv4-mapped, and NAT64, which many mobile networks use. */
const V4_IN_V6 = ['::ffff:', '64:ff9b::']

function listOf(subnets: string[]): BlockList {
  const list = new BlockList()
  for (const subnet of subnets) {
    const [net = '', length] = subnet.split('/')
    list.addSubnet(net, Number(length), isIP(net) === 6 ? 'ipv6' : 'ipv4')
  }
  return list
}

const embeddedInV6 = (subnets: string[]) =>
  V4_IN_V6.flatMap(prefix =>
    subnets.map(subnet => {
      const [net, length] = subnet.split('/')
      return `${prefix}${net}/${96 + Number(length)}`
    }),
  )

const allowedV6Ranges = listOf([PUBLIC_V6, ...embeddedInV6(['0.0.0.0/0'])])
/** Takes precedence: `allowedV6Ranges` includes every embedded IPv4 address, loopback too. */
const blockedRanges = listOf([...NOT_PUBLIC_V4, ...NOT_PUBLIC_V6, ...embeddedInV6(NOT_PUBLIC_V4)])

/** The SSRF check: true only for an IP address on the public internet. */
export function isPublicAddress(address: string): boolean {
  const version = isIP(address)
  if (version === 4) return !blockedRanges.check(address, 'ipv4')
  return version === 6 && allowedV6Ranges.check(address, 'ipv6') && !blockedRanges.check(address, 'ipv6')
}
