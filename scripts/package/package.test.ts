import { execFileSync } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { settingsText } from './layout.mjs'
import { addRelease, signingKey } from './release.mjs'

function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'package-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

test('an installation gets each setting as it was set', () => {
  const settings = { A: 'https://docs.example/#start', B: 'it’s "so"\nC=more', D: "it's", E: '' }
  const file = join(temporaryFolder(), 'settings.env')
  writeFileSync(file, settingsText(settings))
  const read = execFileSync(process.execPath, [`--env-file=${file}`, '-p', 'JSON.stringify(process.env)'], {
    env: {},
  })
  expect(JSON.parse(String(read))).toEqual(settings)
})

test('no release takes the place of a newer one, or of the same with other contents', () => {
  const folder = temporaryFolder()
  const key = signingKey(join(folder, 'key.pem'))
  const add = (version: string, contents: string) => {
    const unfinished = join(folder, '.part')
    writeFileSync(unfinished, contents)
    return addRelease(folder, { version, fileName: `${version}.zip`, unfinished, key }).message
  }
  expect(add('0.9.0', 'first')).toBeNull()
  expect(add('0.10.0', 'second')).toBeNull()
  expect(add('0.9.0', 'first, once more')).toBe('0.10.0 is released already, and 0.9.0 is older.')
  expect(add('0.10.0', 'changed')).toMatch(/^0\.10\.0 is there already/)
  expect(JSON.parse(readFileSync(join(folder, 'latest.json'), 'utf8')).version).toBe('0.10.0')
  expect(readFileSync(join(folder, '0.9.0.zip'), 'utf8')).toBe('first')
  expect(readdirSync(folder)).not.toContain('.part')
})
