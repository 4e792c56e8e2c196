/*
 * Runs the folder helpers on a real temporary directory: first a fill that succeeds, then one
 * under the same name that throws after writing its file.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { fillNewFolder } from './new-folder'

test('a folder is new, and gone again where it can’t be filled', async () => {
  const parent = mkdtempSync(join(tmpdir(), 'folders-'))
  onTestFinished(() => rmSync(parent, { recursive: true, force: true }))
  const fill = async (folder: string) => writeFileSync(join(folder, 'logo.svg'), 'logo')
  expect(await fillNewFolder(parent, 'shop', fill)).toBe(join(parent, 'shop'))
  const full = fillNewFolder(parent, 'shop', async folder => {
    await fill(folder)
    throw new Error('The disk is full.')
  })
  await expect(full).rejects.toThrow('The disk is full.')
  // The second call had got "shop 2", which is gone with its logo, while the first folder keeps
  // its own.
  expect(readdirSync(parent, { recursive: true })).toEqual(['shop', join('shop', 'logo.svg')])
})
