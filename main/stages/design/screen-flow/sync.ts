// Brings the record and the branch level with what the design tool shows, without a run: people change designs by hand.

import { hold, readStageFile, type Tree } from '../../../git'
import { newestRun, targetOf } from '../../common/record'
import type { StageStore } from '../../common/store-types'
import { PEN_FILE, PenError, penRunning, withPen } from '../pen-dev'
import { digestOfDesign, keepUp, penFile } from './design-file'
import { readDescription } from './inputs'
import { inventoryLine } from './inventory-events'
import { toolName } from './lines'
import { DESIGN, isInFigma, listedScreens, type ReadInventory, type Stage04Memory } from './memory'
import { commitDesign, readFigma, readPen } from './read-back'

/** Somebody waits for the answer: another stage's turn in the folder may take an hour. */
const LONGEST_WAIT_MS = 20_000

export async function inFolder<T>(r: Stage04Memory, work: (tree: Tree) => Promise<T>): Promise<T> {
  const waiting = new AbortController()
  const timer = setTimeout(() => waiting.abort(), LONGEST_WAIT_MS)
  let occupied = ''
  const say = (text: string) => {
    occupied ||= text
  }
  try {
    return await hold(targetOf(r), { signal: waiting.signal, say }, tree => {
      clearTimeout(timer)
      return work(tree)
    })
  } catch (error) {
    throw waiting.signal.aborted ? new Error(`${occupied} Try again once it is done.`) : error
  } finally {
    clearTimeout(timer)
  }
}

/** What the screen compares: the names and sizes of the frames, and the design file itself. */
const shownIn = ({ screens, components, design }: ReadInventory) =>
  JSON.stringify([screens, components, design])

export async function sync(
  store: StageStore<'screen_flow', Stage04Memory>,
  r: Stage04Memory,
  { launch }: { launch: boolean },
): Promise<void> {
  const run = newestRun(r)
  if (!run || !r.inventory || !r.checkout) return
  const controller = new AbortController()
  const { signal } = controller
  // The end of the application doesn't wait for a design tool.
  r.controller = controller
  const work = async (tree: Tree) => {
    await keepUp(tree)
    const listed = listedScreens(r)
    const inventory = isInFigma(r)
      ? await readFigma(r, tree, listed, signal)
      : await withPen(penFile(r, tree), { launch, signal }, pen => readPen(r, tree, pen, listed))
    await readDescription(r)
    // What a stopped run has drawn is read back by this as well.
    const isNew = r.due === 'read'
    if (isNew || !r.inventory || shownIn(inventory) !== shownIn(r.inventory))
      store.log(r, run, [inventoryLine(inventory, !isNew)])
    const subject = `sync the screens from ${toolName(isInFigma(r) ? 'figma' : 'pen_dev')}`
    await commitDesign(r, tree, inventory, { subject, run })
  }
  await inFolder(r, work).finally(() => {
    r.controller = null
  })
}

/**
 * Before an approval: gives the design that is approved, as it is shown now. Only when Pen.dev is closed or shows something
 * else, an earlier reading counts, and only while the file is still the one that was read. Null: it is in Figma.
 */
export async function currentDesign(
  store: StageStore<'screen_flow', Stage04Memory>,
  r: Stage04Memory,
): Promise<string | null> {
  if (isInFigma(r)) return null
  if (r.checkout && (await penRunning())) {
    try {
      await sync(store, r, { launch: false })
      if (r.document) return r.document.text
    } catch (error) {
      if (!(error instanceof PenError && error.code === 'wrong_document')) throw error
    }
  }
  const saved = r.inventory?.design
  const isRead = (text: string | null): text is string => text !== null && digestOfDesign(text) === saved
  if (r.checkout) {
    const here = await readStageFile(targetOf(r), PEN_FILE)
    if (isRead(here)) return here
    // A colleague may have read it back, and pushed it.
    const newest = await inFolder(r, async tree => {
      await keepUp(tree)
      return readStageFile(targetOf(r), PEN_FILE)
    })
    if (isRead(newest)) return newest
    if (newest !== null)
      throw new Error(`${DESIGN} has changed since its screens were read. Sync them, then approve.`)
  }
  // Without the repository, what was uploaded has to be what is shown.
  if (saved && r.artifacts[DESIGN]?.checksum === saved) return null
  throw new Error(`Open ${DESIGN} in Pen.dev so Plovin can save it, then approve again.`)
}
