// A DNS server on loopback. It speaks the real protocol over UDP, and answers with the IPv4 and IPv6 addresses that a
// test gives to a name; every other name doesn't exist. It knows no other kinds of records, and asks no other server.
//
//   const dns = await startDns({ 'shop.test': ['127.0.0.1'] })
//   onTestFinished(() => dns.close())
//   PLOVIN_DNS_SERVERS = dns.address

import { createSocket } from 'node:dgram'
import { isIPv6 } from 'node:net'

export interface DnsDouble {
  /** "127.0.0.1:40053" */
  address: string
  /** The addresses of each name, which is written in small letters. May be changed at any time. */
  names: Record<string, string[]>
  close(): Promise<void>
}

const HEADER_BYTES = 12
/** Of a record without its address: name, type, class, time to live, and the address's length. */
const RECORD_HEAD_BYTES = 12
/** An answer, from a server that also asks others. */
const ANSWER_FLAGS = 0x8180
/** Added to the flags. */
const NO_SUCH_NAME = 3
/** The types of records: one with an IPv4 address, one with an IPv6 address. */
const A = 1
const AAAA = 28
const INTERNET_CLASS = 1
/** Says that a name stands elsewhere in the message; the place is added. */
const NAME_AT = 0xc000

export async function startDns(names: Record<string, string[]> = {}): Promise<DnsDouble> {
  const socket = createSocket('udp4')
  socket.on('message', (query, { port, address }) => socket.send(answerTo(query, names), port, address))
  await new Promise<void>(resolve => socket.bind(0, '127.0.0.1', resolve))
  return {
    address: `127.0.0.1:${socket.address().port}`,
    names,
    close: () => new Promise(resolve => socket.close(resolve)),
  }
}

/** Queries have one question: a name as its labels, each behind its length, then type and class. */
function answerTo(query: Buffer, names: Record<string, string[]>): Buffer {
  const labels: string[] = []
  let at = HEADER_BYTES
  for (let length = query[at++]!; length; length = query[at++]!) {
    labels.push(query.toString('latin1', at, at + length))
    at += length
  }
  const type = query.readUInt16BE(at)
  const questionEnd = at + 4

  const addresses = names[labels.join('.').toLowerCase()]
  const records = (addresses ?? []).filter(address => type === typeOf(address)).map(recordOf)

  // The query's own header, with its number, becomes the answer's.
  const header = Buffer.from(query.subarray(0, HEADER_BYTES))
  header.writeUInt16BE(ANSWER_FLAGS + (addresses ? 0 : NO_SUCH_NAME), 2)
  header.writeUInt16BE(records.length, 6)
  header.fill(0, 8)
  return Buffer.concat([header, query.subarray(HEADER_BYTES, questionEnd), ...records])
}

const typeOf = (address: string) => (isIPv6(address) ? AAAA : A)

function recordOf(address: string): Buffer {
  const data = isIPv6(address) ? ipv6Bytes(address) : Buffer.from(address.split('.').map(Number))
  const head = Buffer.alloc(RECORD_HEAD_BYTES)
  // The name stands in the question, right behind the header.
  head.writeUInt16BE(NAME_AT + HEADER_BYTES, 0)
  head.writeUInt16BE(typeOf(address), 2)
  head.writeUInt16BE(INTERNET_CLASS, 4)
  // The time to live stays 0, so that nobody keeps an address that the test changes.
  head.writeUInt16BE(data.length, 10)
  return Buffer.concat([head, data])
}

/** "::" stands for as many groups of zeros as are missing. */
function ipv6Bytes(address: string): Buffer {
  const [start = '', end] = address.split('::')
  const groupsOf = (text = '') => text.split(':').filter(Boolean)
  const missing = end === undefined ? 0 : 8 - groupsOf(start).length - groupsOf(end).length
  const groups = [...groupsOf(start), ...Array<string>(missing).fill('0'), ...groupsOf(end)]
  return Buffer.from(groups.map(group => group.padStart(4, '0')).join(''), 'hex')
}
