// Puts what the user wants to keep into files of theirs. A file gets its name only once it is complete, so a download
// that breaks off leaves what stood there before.

import { randomUUID } from 'node:crypto'
import { open, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { move } from '../../../common/node/move.mjs'
import { tildify } from '../../core/process'
import { fail, ok, type Result } from '../../core/result'
import { shell } from '../../core/shell'
import type { Filter, ShellWindow } from '../../shell/types'

type Content = string | Uint8Array | AsyncIterable<Uint8Array>

interface SaveQuestion {
  title: string
  name: string
  button?: string
  filters?: Filter[]
}

/** Asks where, and fetches the content only then. Gives the path, with "~" for the home folder; null: not wanted. */
export async function saveAs(
  over: ShellWindow,
  { title, name, button = 'Save', filters }: SaveQuestion,
  fetch: () => Promise<Result<Content>>,
): Promise<Result<string | null>> {
  const { app, dialogs } = shell()
  try {
    const suggested = join(app.path('downloads'), name)
    const path = await dialogs.save({ title, path: suggested, button, filters }, over)
    if (!path) return ok(null)
    const written = await writeWhole(path, fetch)
    if (!written.ok) return written
    reveal(path)
    return ok(tildify(path))
  } catch (error) {
    return fail('save_failed', `Couldn’t save ${name}: ${refusalOf(error)}`)
  }
}

const NOT_WRITABLE = 'You aren’t allowed to write to that folder.'
const REFUSALS: Partial<Record<string, string>> = {
  EACCES: NOT_WRITABLE,
  EPERM: NOT_WRITABLE,
  EROFS: NOT_WRITABLE,
  EDQUOT: 'The disk is full.',
  ENOSPC: 'The disk is full.',
  ENOENT: 'That folder doesn’t exist.',
}

/** Why the disk refuses, without the system's own words and the unfinished file's name. */
const refusalOf = (error: unknown): string => {
  const { code, message } = error as NodeJS.ErrnoException
  return REFUSALS[code ?? ''] ?? message
}

/** Throws when the disk refuses, or the content breaks off. */
export async function writeWhole(path: string, fetch: () => Promise<Result<Content>>): Promise<Result<null>> {
  const unfinished = join(dirname(path), `.${randomUUID()}.part`)
  const file = await open(unfinished, 'wx')
  try {
    const content = await fetch()
    if (!content.ok) return content
    await writeFile(file, content.data)
    await file.sync()
    await file.close()
    await move(unfinished, path)
    return ok(null)
  } finally {
    await file.close()
    await rm(unfinished, { force: true })
  }
}

/** The file is saved, whether or not the file manager shows it. */
export const reveal = (path: string): void =>
  void shell()
    .system.reveal(path)
    .catch(() => {})
