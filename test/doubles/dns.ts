// A DNS server on loopback, over UDP. Name it in PLOVIN_DNS_SERVERS.
//
//   const dns = await startDns({ 'shop.test': ['127.0.0.1'] })
//   onTestFinished(() => dns.close())
//   PLOVIN_DNS_SERVERS = dns.address

import { createSocket } from 'node:dgram'
import { isIPv6 } from 'node:net'

export interface DnsDouble {
  /** "127.0.0.1:40053" */
  address: string
  /** By their names in small letters; may be changed at any time. */
  names: Record<string, string[]>
  close(): Promise<void>
}

const HEADER_BYTES = 12
const NO_SUCH_NAME = 3
const A = 1
const AAAA = 28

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
  const known = names[labels.join('.').toLowerCase()]
  const answers = (known ?? []).filter(address => type === (isIPv6(address) ? AAAA : A)).map(recordOf)
  const header = Buffer.from(query.subarray(0, HEADER_BYTES))
  header.writeUInt16BE(0x8180 + (known ? 0 : NO_SUCH_NAME), 2)
  header.writeUInt16BE(answers.length, 6)
  header.fill(0, 8)
  return Buffer.concat([header, query.subarray(HEADER_BYTES, at + 4), ...answers])
}

function recordOf(address: string): Buffer {
  const data = isIPv6(address) ? ipv6(address) : Buffer.from(address.split('.').map(Number))
  const record = Buffer.alloc(12)
  // The name stands in the question.
  record.writeUInt16BE(0xc000 + HEADER_BYTES, 0)
  record.writeUInt16BE(data.length === 4 ? A : AAAA, 2)
  record.writeUInt16BE(1, 4)
  record.writeUInt16BE(data.length, 10)
  return Buffer.concat([record, data])
}

function ipv6(address: string): Buffer {
  const [start = '', end] = address.split('::')
  const groups = (text = '') => text.split(':').filter(Boolean)
  const gap = end === undefined ? 0 : 8 - groups(start).length - groups(end).length
  const all = [...groups(start), ...Array<string>(gap).fill('0'), ...groups(end)]
  return Buffer.from(all.map(group => group.padStart(4, '0')).join(''), 'hex')
}
