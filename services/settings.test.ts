import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startServices } from './index'
import { teamServer } from './settings'

test.each([
  ['PLOVIN_SERVICES_ADDRESS', 'plovin.example.com', 'Use an address with http:// or https://.'],
  ['PLOVIN_SERVICES_ADDRESS', 'https://example.com/plovin', 'The services need an address without a path.'],
  ['PLOVIN_SERVICES_DATABASE', 'mysql://db/plovin', 'Use the address of a PostgreSQL database.'],
  ['PLOVIN_SERVICES_DATABASE', 'postgresql://me:a#b@db/plovin', 'This address can’t be read.'],
  ['PLOVIN_SERVICES_PROXIES', '10.0.0.0/8, proxy', 'Use addresses or networks, such as 203.0.113.7'],
  ['PLOVIN_SERVICES_LISTEN', ':8790', 'Use the form host:port.'],
  ['PLOVIN_SERVICES_LISTEN', '127.0.0.1:99999', 'Ports end at 65535.'],
  ['PLOVIN_SERVICES_LISTEN', '0.0.0.0:8790', 'PLOVIN_SERVICES_ADDRESS: Say how others reach this server.'],
])('%s=%s is refused with a sentence that names the setting', (name, value, sentence) => {
  const names = sentence.startsWith('PLOVIN') ? sentence : `${name}: ${sentence}`
  expect(() => teamServer({ [name]: value })).toThrow(names)
})

test('blank settings are unset', () => {
  const blank = { PLOVIN_SERVICES_DATABASE: ' ', PLOVIN_SERVICES_LISTEN: '', PLOVIN_SERVICES_FOLDER: ' ' }
  expect(teamServer(blank)).toEqual(teamServer({}))
})

test('a database that isn’t there is named as the reason', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'settings-'))
  const settings = {
    PLOVIN_SERVICES_DATABASE: 'postgresql://me:secret@127.0.0.1:1/plovin',
    PLOVIN_SERVICES_LISTEN: '127.0.0.1:0',
  }
  const options = { ...teamServer(settings), folder }
  await expect(startServices(options)).rejects.toThrow(/^PLOVIN_SERVICES_DATABASE: .*ECONNREFUSED[^@]*$/)
  rmSync(folder, { recursive: true })
})
