// Makes a certificate for servers that stand in for real ones over https, signed by itself or by
// another one: a client that is told to trust that one trusts nothing else.

import { generateKeyPairSync, randomBytes, sign } from 'node:crypto'
import { isIPv4 } from 'node:net'

export interface Certificate {
  key: string
  cert: string
  /** A name, or an IPv4 address. */
  host: string
}

/** `authority`: another one that signs it. */
export function makeCertificate(host: string, authority?: Certificate): Certificate {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'prime256v1' })
  const named = (name: string) => sequence(set(sequence(COMMON_NAME, der(0x0c, Buffer.from(name)))))
  const place = isIPv4(host)
    ? der(0x87, Buffer.from(host.split('.').map(Number)))
    : der(0x82, Buffer.from(host))
  const day = (offset: number) => {
    const date = new Date(Date.now() + offset * 86_400_000).toISOString()
    return der(0x17, Buffer.from(`${date.slice(2, 19).replace(/[-:T]/g, '')}Z`))
  }
  const extensions = sequence(
    extension(SUBJECT_ALT_NAME, sequence(place)),
    extension(BASIC_CONSTRAINTS, sequence(der(0x01, Buffer.from([0xff])))),
  )
  const content = sequence(
    der(0xa0, integer(2)),
    integer(1, ...randomBytes(8)),
    sequence(ECDSA_WITH_SHA256),
    named(authority?.host ?? host),
    sequence(day(-1), day(7)),
    named(host),
    publicKey.export({ type: 'spki', format: 'der' }),
    der(0xa3, extensions),
  )
  const signature = Buffer.concat([Buffer.from([0]), sign('sha256', content, authority?.key ?? privateKey)])
  const certificate = sequence(content, sequence(ECDSA_WITH_SHA256), der(0x03, signature))
  const lines = certificate.toString('base64').match(/.{1,64}/g)!
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    cert: `-----BEGIN CERTIFICATE-----\n${lines.join('\n')}\n-----END CERTIFICATE-----\n`,
    host,
  }
}

/** One value of the binary form that certificates have: its kind, its length, its content. */
function der(tag: number, ...parts: Uint8Array[]): Buffer {
  const content = Buffer.concat(parts)
  const { length } = content
  const size = length < 128 ? [length] : length < 256 ? [0x81, length] : [0x82, length >> 8, length & 255]
  return Buffer.concat([Buffer.from([tag, ...size]), content])
}

const sequence = (...parts: Uint8Array[]) => der(0x30, ...parts)
const set = (...parts: Uint8Array[]) => der(0x31, ...parts)
const id = (hex: string) => der(0x06, Buffer.from(hex, 'hex'))
const integer = (...bytes: number[]) => der(0x02, Buffer.from(bytes))
const extension = (name: Uint8Array, value: Uint8Array) => sequence(name, der(0x04, value))

const ECDSA_WITH_SHA256 = id('2a8648ce3d040302')
const COMMON_NAME = id('550403')
const SUBJECT_ALT_NAME = id('551d11')
const BASIC_CONSTRAINTS = id('551d13')
