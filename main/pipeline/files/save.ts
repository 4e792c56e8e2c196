// Saves content to a file that the user has chosen. The file gets its name only once it is complete, so a download that
// breaks off leaves the earlier file as it was.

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

/**
 * Asks the user where to save, and fetches the content only then. Answers the path, with "~" for the home folder. Null:
 * the user has closed the dialog.
 */
export async function saveAs(
  over: ShellWindow,
  { title, name, button = 'Save', filters }: SaveQuestion,
  fetchContent: () => Promise<Result<Content>>,
): Promise<Result<string | null>> {
  const { app, dialogs } = shell()
  try {
    const suggested = join(app.path('downloads'), name)
    const path = await dialogs.save({ title, path: suggested, button, filters }, over)
    if (!path) return ok(null)
    const saved = await writeWhole(path, fetchContent)
    if (!saved.ok) return saved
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

/** Why the file can't be written, in words for the user: the system's own message names the unfinished file. */
function refusalOf(error: unknown): string {
  const { code, message } = error as NodeJS.ErrnoException
  return REFUSALS[code ?? ''] ?? message
}

/** Writes a file as a whole, or not at all. Throws when the disk refuses, or the content breaks off. */
export async function writeWhole(
  path: string,
  fetchContent: () => Promise<Result<Content>>,
): Promise<Result<null>> {
  const unfinished = join(dirname(path), `.${randomUUID()}.part`)
  const file = await open(unfinished, 'wx')
  try {
    const content = await fetchContent()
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

/** Shows the file in the system's file manager. Where that fails, nobody is told: the file is saved all the same. */
export const reveal = (path: string): void =>
  void shell()
    .system.reveal(path)
    .catch(() => {})
