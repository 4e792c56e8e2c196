import { mkdtempSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { replaceFile } from './replace-file'

vi.mock('node:fs', async original => {
  const fs = await original<typeof import('node:fs')>()
  return { ...fs, renameSync: vi.fn(fs.renameSync) }
})

test('a file that a virus scanner reads for a moment is replaced all the same', () => {
  const folder = mkdtempSync(join(tmpdir(), 'replace-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'list.json')
  replaceFile(file, 'old')
  const held = () => {
    throw Object.assign(new Error('held'), { code: 'EPERM' })
  }
  vi.mocked(renameSync).mockImplementationOnce(held).mockImplementationOnce(held)
  replaceFile(file, 'new')
  expect(readFileSync(file, 'utf8')).toBe('new')

  for (let times = 0; times < 7; times++) vi.mocked(renameSync).mockImplementationOnce(held)
  expect(() => replaceFile(file, 'newest')).toThrow('held')
  expect(readFileSync(file, 'utf8')).toBe('new')
  expect(readdirSync(folder)).toEqual(['list.json'])
})
