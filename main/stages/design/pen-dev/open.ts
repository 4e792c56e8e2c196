// Finds the project's document in Pen.dev, or opens it there.

import { join } from 'node:path'
import { noteDesign, openInPen } from '../../../agents'
import { OS } from '../../../core/platform'
import { inIntegrations } from '../../../core/result'
import { apart } from './apart'
import { penInstalled, penRunning, penServer } from './app'
import { attach } from './attach'
import { ensurePenFile, restoreLive } from './file'
import { mustBeNewest, outdatedBy } from './newest'
import { nodesShown, readBack } from './read-back'
import {
  IN_DESIGN,
  type LivePen,
  type OpenPen,
  PEN_FILE,
  PenError,
  type PenFile,
  type PenOptions,
} from './records'
import { TOP_FRAMES } from './scripts'
import { notOpen, type Session, type Target } from './session'

/** Longer than Pen.dev refuses calls after a session has closed. */
const REFUSALS_MS = 75_000
const OPENING_MS = 150_000
const WAITING = 'Waiting for Pen.dev…'
const LOOK_MS = 20_000

/** Rejects with a PenError, or with what `use` rejects with. The document stays open in Pen.dev afterwards. */
export async function withPen<T>(
  file: PenFile,
  { launch, signal, say, reopened }: PenOptions,
  use: (pen: OpenPen) => Promise<T>,
): Promise<T> {
  const target = { ...(await targetOf(file)), signal }
  await ensurePenFile(file)
  const { checkout } = file
  const work = (session: Session) =>
    use({
      execute: session.execute,
      frames: () => session.execute(TOP_FRAMES),
      readBack: (inventory, known) => readBack(session, checkout, inventory, known),
    })
  const workInNewest = async (session: Session) => {
    await checkNewest(session, checkout)
    return work(session)
  }
  if (await penRunning()) {
    const isFinal = async ({ code }: PenError, { registered }: Session) => {
      if (code === 'wrong_document' || (launch && !registered) || !(await penRunning())) return true
      say?.(WAITING)
      return false
    }
    const found = await attach(target, { ms: REFUSALS_MS, isFinal }, workInNewest)
    if ('value' in found) return found.value
    if (!launch && (await penRunning())) throw found.problem
  }
  if (!launch) throw notOpen()
  say?.('Opening design.pen in Pen.dev…')
  const wasClosed = !(await penRunning())
  reopened?.(wasClosed ? 'application' : 'document')
  await show(file, wasClosed)
  say?.(WAITING)
  const found = await attach(target, { ms: OPENING_MS }, wasClosed ? work : workInNewest)
  if ('value' in found) return found.value
  throw silent(found.problem)
}

const checkNewest = (session: Session, checkout: string) =>
  mustBeNewest(checkout, async design => apart('isShown', await nodesShown(session), design))

/** For people. Rejects with a sentence for them. Answers with what is to be kept as `live`. */
export async function openPenFile(file: PenFile): Promise<LivePen | null> {
  const target = await targetOf(file)
  await ensurePenFile(file)
  const wasClosed = !(await penRunning())
  const live = await show(file, wasClosed)
  // Without a look now, nobody could tell later which version it was that they have changed.
  if (!wasClosed && (await outdatedBy(file.checkout))) {
    await attach(target, { ms: LOOK_MS }, session => checkNewest(session, file.checkout))
  }
  return live
}

/** `wasClosed`: Pen.dev can only read the file as it is now. */
async function show(file: PenFile, wasClosed: boolean): Promise<LivePen | null> {
  const live = await restoreLive(file)
  const { ok, message } = await openInPen(join(file.checkout, PEN_FILE))
  if (!ok) {
    const reason = message.replace(/,\s*error=.*$/s, '.').replace(/\.\.$/, '.')
    throw new PenError(`Pen.dev didn’t open: ${reason}`, 'unreachable', IN_DESIGN)
  }
  if (wasClosed) await noteDesign(file.checkout, 'opened')
  return live
}

async function targetOf(file: PenFile): Promise<Target> {
  if (!(await penInstalled())) throw notInstalled()
  const server = await penServer()
  if (!server) {
    throw new PenError(
      'This version of Pen.dev doesn’t include an MCP server. Update Pen.dev.',
      'unreachable',
    )
  }
  return { command: server.command, file, document: join(file.checkout, PEN_FILE) }
}

const notInstalled = () =>
  new PenError(`Pen.dev isn’t installed on ${OS.thisDevice}. Set it up in Integrations.`, 'unreachable', {
    way: inIntegrations('pen_dev'),
  })

function silent({ code, message, isSilent }: PenError): PenError {
  const isAnother = code === 'wrong_document'
  const reason = isAnother
    ? 'Pen.dev shows another document (if design.pen is open there with unsaved changes from before Plovin, close it and try again).'
    : isSilent
      ? ''
      : message
  return new PenError(
    `design.pen didn’t answer in Pen.dev. ${reason} If Pen.dev shows a blank window or an error, quit it and try again.`
      .replace(/\s+/g, ' ')
      .trim(),
    'unreachable',
    isAnother ? IN_DESIGN : {},
  )
}
