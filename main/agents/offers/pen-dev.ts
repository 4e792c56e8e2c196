// Offers the approved screen design to agents, which read it in Pen.dev.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { OS } from '../../core/platform'
import { firstLine, redact } from '../../core/process'
import { fail } from '../../core/result'
import { findApp, isRunning, launchApp, type Outcome, penDev as pen, serverPath } from '../../integrations'
import { mcpTools, type OfferContext, type Offered, offer } from './offer'
import { noteDesign } from './shown-design'

const OPEN_MS = 15_000

export async function penDev({ project, cwd, purpose, scratch }: OfferContext): Offered {
  const design = join(cwd, '.vask', 'design')
  const document = join(design, 'design.pen')
  if (!existsSync(document)) {
    return fail('no_design', 'the project has no .vask/design/design.pen yet (Screen flow writes it)')
  }
  const app = await findApp(pen)
  const server = app && (await serverPath(pen.server, app))
  if (!server) return fail('not_installed', `Pen.dev isn’t installed on ${OS.thisDevice}`)

  const running = await isRunning(pen.app.process[OS.family])
  // Pen.dev may run and show another document. So each plan opens the design there. Other turns only do when Pen.dev is closed.
  if (purpose === 'plan' || !running) {
    const opened = await openInPen(document, { background: true })
    if (!opened.ok) return fail('not_opened', opened.message)
    // A Pen.dev that starts now reads the file as it is. One that ran before may go on showing an older version.
    if (!running) await noteDesign(cwd, 'opened')
  }

  return offer('pen_dev', 'Pen.dev', {
    server: { type: 'stdio', command: server, args: pen.server.args },
    allowed: mcpTools('pen_dev', ['execute', 'read_skill']),
    blocked: mcpTools('pen_dev', ['browser', 'get_app_state', 'get_style']),
    instructions: instructions(document, {
      project: project.id,
      scratch: await scratch(),
      hasScreens: existsSync(join(design, 'screens.json')),
    }),
  })
}

/** Opens a document in Pen.dev. With `background`, the window that the user works in stays in front. */
export async function openInPen(document: string, { background = false } = {}): Promise<Outcome> {
  const path = OS.family === 'mac' ? null : await findApp(pen)
  const launch = { bundleId: pen.bundleId, path, files: [document], background }
  const { code, stderr, stdout } = await launchApp(launch, { timeoutMs: OPEN_MS })
  if (code === 0) return { ok: true, message: '' }
  return { ok: false, message: firstLine(redact(stderr), redact(stdout)) || 'Couldn’t open Pen.dev.' }
}

/** The first line of every script for Pen.dev. It makes the call fail when another project's document is open there. */
export const penGuardLine = (projectId: string) =>
  `if (GetVariables().variables?.["plovin-project"]?.value !== ${JSON.stringify(projectId)}) throw new Error("PLOVIN_WRONG_DOCUMENT");`

function instructions(
  document: string,
  { project, scratch, hasScreens }: { project: string; scratch: string; hasScreens: boolean },
): string[] {
  const screens = hasScreens
    ? ' .vask/design/screens.json maps each screen id to its frame (nodeId) and .vask/design/thumbs/<frameId>.png shows it.'
    : ''
  const fallback = hasScreens ? '.vask/design/screens.json and the thumbnails' : 'the specs'
  return [
    'Pen.dev — the project’s approved screen design, read-only (MCP server pen_dev):',
    `- The document is ${document}, open in Pen.dev.${screens}`,
    `- Read it with mcp__pen_dev__execute: pass "filePath": "${document}" and start every snippet with this exact line:`,
    `  ${penGuardLine(project)}`,
    '  It fails the call when it would land in another document. read_skill with path "execute.md" documents the API.',
    `- Only read: Get(frameId, {depth: 3, resolveVariables: true}) or Get(frameId, visitor) for structure, text, sizes and styles; GetVariables() for the tokens; TakeScreenshot([frameId]) sparingly; Export([frameId], "html-css", "${scratch}/<frameId>.html") for a markup hand-off — export only into ${scratch}.`,
    '- Never call Insert, Copy, Update, Replace, Move, Delete, Generate or SetVariables: the design is approved and isn’t yours to change.',
    `- When a call fails with PLOVIN_WRONG_DOCUMENT or can’t reach Pen.dev, try again once a little later (Pen.dev refuses calls for up to a minute after another session closes); then work from ${fallback}.`,
  ]
}
