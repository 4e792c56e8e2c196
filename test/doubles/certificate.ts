// Makes certificates for stand-ins that answer over https. Each is signed by itself or by another one, so a client that
// is told to trust that other one trusts nobody else. A certificate holds only what clients look at in tests: one host,
// a week in which it is valid, and that it may sign others.

import { generateKeyPairSync, randomBytes, sign } from 'node:crypto'
import { isIPv4 } from 'node:net'

export interface Certificate {
  key: string
  cert: string
  /** A name, or an IPv4 address. */
  host: string
}

/** The kinds of values in the binary form of certificates (DER). */
const BOOLEAN = 0x01
const INTEGER = 0x02
const BIT_STRING = 0x03
const OCTET_STRING = 0x04
const OBJECT_ID = 0x06
const UTF8_STRING = 0x0c
const UTC_TIME = 0x17
const SEQUENCE = 0x30
const SET = 0x31
/** Kinds whose meaning depends on where they stand: these two are a host, the others a part of the certificate. */
const DNS_NAME = 0x82
const IP_ADDRESS = 0x87
const VERSION_PART = 0xa0
const EXTENSIONS_PART = 0xa3

/** Version 3 is written as 2. */
const VERSION_3 = 2
const DAY_MS = 86_400_000

/** Signed by `authority`, or by itself without one. */
export function makeCertificate(host: string, authority?: Certificate): Certificate {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'prime256v1' })
  const extensions = sequence(
    extension(SUBJECT_ALT_NAME, sequence(alternativeName(host))),
    // It may sign other certificates.
    extension(BASIC_CONSTRAINTS, sequence(der(BOOLEAN, Buffer.from([0xff])))),
  )

  const content = sequence(
    der(VERSION_PART, integer(VERSION_3)),
    // Its serial number.
    integer(1, ...randomBytes(8)),
    sequence(ECDSA_WITH_SHA256),
    commonName(authority?.host ?? host),
    sequence(daysFromNow(-1), daysFromNow(7)),
    commonName(host),
    publicKey.export({ type: 'spki', format: 'der' }),
    der(EXTENSIONS_PART, extensions),
  )
  // A string of bits begins with how many bits of its last byte don't count.
  const signature = Buffer.concat([Buffer.from([0]), sign('sha256', content, authority?.key ?? privateKey)])
  const certificate = sequence(content, sequence(ECDSA_WITH_SHA256), der(BIT_STRING, signature))

  const lines = certificate.toString('base64').match(/.{1,64}/g)!
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    cert: `-----BEGIN CERTIFICATE-----\n${lines.join('\n')}\n-----END CERTIFICATE-----\n`,
    host,
  }
}

const commonName = (name: string) => sequence(set(sequence(COMMON_NAME, der(UTF8_STRING, Buffer.from(name)))))

function alternativeName(host: string): Buffer {
  if (isIPv4(host)) return der(IP_ADDRESS, Buffer.from(host.split('.').map(Number)))
  return der(DNS_NAME, Buffer.from(host))
}

/** Written as "270103101425Z". */
function daysFromNow(days: number): Buffer {
  const date = new Date(Date.now() + days * DAY_MS).toISOString()
  return der(UTC_TIME, Buffer.from(`${date.slice(2, 19).replace(/[-:T]/g, '')}Z`))
}

/** One value: its kind, its length, its content. */
function der(kind: number, ...parts: Uint8Array[]): Buffer {
  const content = Buffer.concat(parts)
  return Buffer.concat([Buffer.from([kind, ...lengthBytes(content.length)]), content])
}

/** From 128 on, the length stands behind a byte that says how many bytes it takes. */
function lengthBytes(length: number): number[] {
  if (length < 128) return [length]
  if (length < 256) return [0x81, length]
  return [0x82, length >> 8, length & 255]
}

const sequence = (...parts: Uint8Array[]) => der(SEQUENCE, ...parts)
const set = (...parts: Uint8Array[]) => der(SET, ...parts)
const objectId = (hex: string) => der(OBJECT_ID, Buffer.from(hex, 'hex'))
const integer = (...bytes: number[]) => der(INTEGER, Buffer.from(bytes))
const extension = (name: Uint8Array, value: Uint8Array) => sequence(name, der(OCTET_STRING, value))

const ECDSA_WITH_SHA256 = objectId('2a8648ce3d040302')
const COMMON_NAME = objectId('550403')
const SUBJECT_ALT_NAME = objectId('551d11')
const BASIC_CONSTRAINTS = objectId('551d13')
