/*
 * Checks how the settings that people enter for a setup are read, and how variables and a
 * container’s sockets are. Each table pairs an input with the parsed value or with the message of
 * the error: `answer` catches what is thrown, so that both fit one table. No test changes what
 * another one reads.
 */
import { expect, test } from 'vitest'
import { mergeExtraHosts, parseExtraHosts } from './extra-hosts'
import { parseHostPorts } from './host-ports'
import { listeningPorts } from './listening-ports'
import { parsePorts } from './ports'
import { composeEnvText, parseComposeEnv } from './variables'

const answer = (read: () => unknown) => {
  try {
    return read()
  } catch (error) {
    return (error as Error).message
  }
}

const stored = [{ container: 1, host: 2 }]
/**
 * "1:100" to "11:110": no port repeats on either side, so the checks for duplicates stay quiet and
 * the eleventh row meets the limit.
 */
const eleven = Array.from({ length: 11 }, (_, at) => `${at + 1}:${at + 100}`)
// Arrows and colons lose the spaces around them before the text is split at spaces, so "5432 →
// 15432" stays one row. The host port is compared first: a row entered twice is reported by its
// host port.
test.each([
  [undefined, stored],
  ['', []],
  [
    '3000:8080, 5432 → 15432',
    [
      { container: 3000, host: 8080 },
      { container: 5432, host: 15432 },
    ],
  ],
  [[{ containerPort: '3000', published: 80 }, null, ' ', {}], [{ container: 3000, host: 80 }]],
  ['3000', 'Ports: “3000” looks like container→host (3000→8080).'],
  [['3000:8080:1'], 'Ports: “3000:8080:1” looks like container→host (3000→8080).'],
  ['0->80', 'Ports: the container port is a number from 1 to 65535.'],
  ['80->65536', 'Ports: the host port for 80 is a number from 1 to 65535.'],
  ['80:1 80:1', 'Ports: host port 1 is listed twice.'],
  ['80:1 80:2', 'Ports: container port 80 is listed twice.'],
  [eleven, 'Ports: up to 10 ports.'],
  [3000, 'Ports: enter a list of container → host ports.'],
])('the ports %j are %j', (raw, ports) => expect(answer(() => parsePorts(raw, stored))).toEqual(ports))

// Names are compared in lower case and without the final dot, so "A." counts as a second "a".
test.each([
  [undefined, ['stored:10.0.0.1']],
  [null, []],
  ['DB.local.:10.0.0.5, api:host-gateway', ['db.local:10.0.0.5', 'api:host-gateway']],
  [
    [{ hostname: 'x', address: 'FE80::1' }, 'localhost:127.0.0.1'],
    ['x:fe80::1', 'localhost:127.0.0.1'],
  ],
  [':10.0.0.5', 'Extra hosts: “:10.0.0.5” looks like hostname:ip (or hostname:host-gateway).'],
  ['-a:10.0.0.5', 'Extra hosts: “-a” isn’t a host name.'],
  ['a:b', 'Extra hosts: “b” isn’t an IP address or host-gateway.'],
  [['a:1.1.1.1', 'A.:2.2.2.2'], 'Extra hosts: “a” is listed twice.'],
])('the hosts %j are %j', (raw, hosts) =>
  expect(answer(() => parseExtraHosts(raw, ['stored:10.0.0.1']))).toEqual(hosts),
)

test('the setup’s hosts win over those of a service, in each form that Compose writes', () => {
  const merged = { a: '1.1.1.1', b: 'fe80::1' }
  expect(mergeExtraHosts(['a:9.9.9.9', 'b=fe80::1'], ['a:1.1.1.1'])).toEqual(merged)
  // A host without an address is left out of the result.
  expect(mergeExtraHosts({ a: '9.9.9.9', b: 'fe80::1', c: '' }, ['a:1.1.1.1'])).toEqual(merged)
  expect(mergeExtraHosts(undefined, [])).toBe(undefined)
})

// A single port gets the next one as its partner, which 65535 doesn’t have.
test.each([
  ['', null],
  ['8080', [8080, 8081]],
  ['8080 / 9090', [8080, 9090]],
  [
    [80, 81],
    [80, 81],
  ],
  ['65535', 'Host ports: 65535 is the last port; give two ports.'],
  [
    '8080-8080',
    'Host ports: two different ports (one per version, so the new one starts next to the live one).',
  ],
  ['1 2 3', 'Host ports: two ports at most, like 8080 8081.'],
  ['web', 'Host ports are numbers from 1 to 65535.'],
])('the host ports %j are %j', (raw, ports) => expect(answer(() => parseHostPorts(raw))).toEqual(ports))

test('a port that somebody outside of the container reaches isn’t on loopback', () => {
  // Laid out like Linux’s /proc/net/tcp, with ports in hex: 0BB8 is 3000, 1F90 is 8080. State 0A
  // is listening, so the connection in state 01 doesn’t count. Port 3000 is on loopback and on
  // every address: the wider one decides.
  const sockets = `
  sl  local_address rem_address   st tx_queue
   0: 0100007F:0BB8 00000000:0000 0A 0
   1: 00000000:0BB8 00000000:0000 0A 0
   2: 0100007F:0050 0100007F:C001 01 0
   0: 00000000000000000000000001000000:1F90 00000000000000000000000000000000:0000 0A 0`
  expect(listeningPorts(sockets)).toEqual([
    { port: 3000, loopback: false },
    { port: 8080, loopback: true },
  ])
})

test('variables that were written for Compose are read as they were', () => {
  // B has a quote and backslashes, so it is written in double quotes with escapes; the others go
  // into single quotes. The second line of D looks like a variable of its own and must stay part
  // of the value.
  const env = { A: 'plain', B: `it's "100 %" \\of\\ $HOME\nand #more`, C: '', D: 'two\r\nlines=1', E: '"' }
  expect(parseComposeEnv(composeEnvText(env))).toEqual(env)
})
