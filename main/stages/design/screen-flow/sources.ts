// Where an existing design can be imported from: the documents that people have picked, and the design tools that are here.

import { readFile, stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { pickedFiles } from '../../../core/picked-files'
import { OS } from '../../../core/platform'
import { fail, messageOf, ok, type Result } from '../../../core/result'
import { shell } from '../../../core/shell'
import type { ShellWindow } from '../../../shell/types'
import { penInstalled, workOnDesign } from '../pen-dev'
import { figmaReady } from './figma/read'
import type { ImportOption } from './records'

const MOST_BYTES = 50 * 1024 * 1024

/** The documents that people have picked in a dialog, by the tokens that stand for their paths on the screen. */
const picks = pickedFiles<{ path: string; name: string }>()

export const pickedDocument = picks.find

/** Null: the user has closed the dialog. */
export async function pickPen(over: ShellWindow): Promise<Result<{ token: string; name: string } | null>> {
  const filters = [{ name: 'Pen.dev documents', extensions: ['pen'] }]
  const question = { title: 'Import a Pen.dev design', button: 'Import', filters }
  const [path] = await shell().dialogs.openFiles(question, over)
  if (!path) return ok(null)
  const file = await stat(path).catch(() => null)
  if (!file?.isFile()) return fail('invalid_file', 'Pick a .pen file.')
  if (file.size > MOST_BYTES) return fail('payload_too_large', 'That document is over 50 MB.')
  const name = basename(path)
  const design = await readFile(path).catch(() => null)
  const nodeCount = design && (await workOnDesign('countNodes', design))
  if (nodeCount === null) return fail('invalid_file', `${name} isn’t a Pen.dev document.`)
  // Refused here, since an agent would be paid to find nothing.
  if (!nodeCount) return fail('invalid_file', `Nothing is drawn in ${name} yet.`)
  return ok({ token: picks.keep({ path, name }), name })
}

/** Looks which design tools are ready on this computer. */
export async function readSources(): Promise<ImportOption[]> {
  const [installed, figma] = await Promise.all([
    penInstalled().catch(() => false),
    figmaReady().catch(error => ({ ok: false as const, reason: messageOf(error) })),
  ])
  return [
    {
      toolId: 'pen_dev',
      name: 'Pen.dev',
      ready: installed,
      reason: installed ? null : `Pen.dev isn’t installed on ${OS.thisDevice}.`,
    },
    { toolId: 'figma', name: 'Figma', ready: figma.ok, reason: figma.ok ? null : figma.reason },
  ]
}
