// Finds the project's document in Pen.dev, or opens it there.

import { join } from 'node:path'
import { noteDesign, openInPen } from '../../../agents'
import { OS } from '../../../core/platform'
import { inIntegrations } from '../../../core/result'
import { workOnDesign } from './apart'
import { penInstalled, penRunning, penServer } from './app'
import { attach } from './attach'
import { ensurePenFile, restoreLive } from './file'
import { outdatedBy, requireNewest } from './newest'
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
import { notOpenError, type Session, type Target } from './session'

/** How long to wait for a document that should be open. Pen.dev refuses all calls for up to a minute after a session has closed. */
const REFUSALS_MS = 75_000
/** How long Pen.dev may need to start, and to open the document. */
const OPENING_MS = 150_000
/** How long a person waits at most for the look at a document that they have opened. */
const LOOK_MS = 20_000
const WAITING = 'Waiting for Pen.dev…'

/**
 * Works with the project's document in Pen.dev, and leaves it open there. Rejects with a PenError when it can't be reached, or with what `use`
 * rejects with.
 */
export async function withPen<T>(
  file: PenFile,
  { launch, signal, say, onReopened }: PenOptions,
  use: (pen: OpenPen) => Promise<T>,
): Promise<T> {
  const target = { ...(await targetOf(file)), signal }
  await ensurePenFile(file)
  const { checkout } = file
  const work = (session: Session) =>
    use({
      execute: session.execute,
      frames: () => session.execute(TOP_FRAMES),
      readBack: (inventory, earlierScreens) => readBack(session, checkout, inventory, earlierScreens),
    })
  // Pen.dev may still show the design as it was before an import or a colleague's commit.
  const workInNewest = async (session: Session) => {
    await requireNewestIn(session, checkout)
    return work(session)
  }

  if (await penRunning()) {
    // Waiting is in vain when Pen.dev shows another document or was closed. A session that hasn't found it never will, so the file
    // is rather opened anew, where that is allowed.
    const isFinal = async ({ code }: PenError, { isRegistered }: Session) => {
      if (code === 'wrong_document' || (launch && !isRegistered) || !(await penRunning())) return true
      say?.(WAITING)
      return false
    }
    const attached = await attach(target, { ms: REFUSALS_MS, isFinal }, workInNewest)
    if ('value' in attached) return attached.value
    if (!launch && (await penRunning())) throw attached.problem
  }

  if (!launch) throw notOpenError()
  say?.('Opening design.pen in Pen.dev…')
  const wasClosed = !(await penRunning())
  onReopened?.(wasClosed ? 'application' : 'document')
  await openInApp(file, wasClosed)
  say?.(WAITING)
  const attached = await attach(target, { ms: OPENING_MS }, wasClosed ? work : workInNewest)
  if ('value' in attached) return attached.value
  throw noAnswerError(attached.problem)
}

const requireNewestIn = (session: Session, checkout: string) =>
  requireNewest(checkout, async design => workOnDesign('isShown', await nodesShown(session), design))

/** Opens the document for a person to work with. Rejects with a sentence for them. Gives what the caller has to keep as `live`. */
export async function openPenFile(file: PenFile): Promise<LivePen | null> {
  const target = await targetOf(file)
  await ensurePenFile(file)
  const wasClosed = !(await penRunning())
  const live = await openInApp(file, wasClosed)
  // Pen.dev may go on showing an older version. That has to be found out now: nobody can tell any more once the user has changed it.
  if (!wasClosed && (await outdatedBy(file.checkout))) {
    await attach(target, { ms: LOOK_MS }, session => requireNewestIn(session, file.checkout))
  }
  return live
}

/** `wasClosed`: Pen.dev starts now, so it is sure to read the file as it is. */
async function openInApp(file: PenFile, wasClosed: boolean): Promise<LivePen | null> {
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
  if (!(await penInstalled())) throw notInstalledError()
  const server = await penServer()
  if (!server) {
    throw new PenError(
      'This version of Pen.dev doesn’t include an MCP server. Update Pen.dev.',
      'unreachable',
    )
  }
  return { command: server.command, file, document: join(file.checkout, PEN_FILE) }
}

const notInstalledError = () =>
  new PenError(`Pen.dev isn’t installed on ${OS.thisDevice}. Set it up in Integrations.`, 'unreachable', {
    way: inIntegrations('pen_dev'),
  })

/** The error after all waiting was in vain. */
function noAnswerError(problem: PenError): PenError {
  const sentences = [
    'design.pen didn’t answer in Pen.dev.',
    reasonOf(problem),
    'If Pen.dev shows a blank window or an error, quit it and try again.',
  ]
  const text = sentences.join(' ').replace(/\s+/g, ' ').trim()
  return new PenError(text, 'unreachable', problem.code === 'wrong_document' ? IN_DESIGN : {})
}

function reasonOf({ code, message, isSilent }: PenError): string {
  if (code === 'wrong_document') {
    return 'Pen.dev shows another document (if design.pen is open there with unsaved changes from before Plovin, close it and try again).'
  }
  return isSilent ? '' : message
}
