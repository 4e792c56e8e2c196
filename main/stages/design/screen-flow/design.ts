// Gets a run its screens: opens the right document, has the agent draw in it or read it, and reads back what the design tool shows
// then. Whatever was done before a stop or a crash isn't done again.

import { readFile } from 'node:fs/promises'
import type { Tree } from '../../../git'
import type { Drive } from '../../common/drive'
import { line } from '../../common/log'
import { filesBefore } from '../files-before'
import {
  type Frame,
  matchFrames,
  type OpenPen,
  openPenFile,
  PEN_FILE,
  PenError,
  type PenOptions,
  penRunning,
  replacePenFile,
  withPen,
} from '../pen-dev'
import { AGENT_FILES, clearUnfinished, keepHandmadeChanges, stashUnfinished } from './before-turn'
import { penFile, takePushed } from './design-file'
import { readFileOf, writeFileOf } from './files'
import { DESIGN_MD, LOGO_FILE, parseInventory, SCREENS_FILE, SOURCE_FILE } from './inventory'
import { type PlacedLogo, placeLogo } from './logo/place'
import { isLost, isSavedSince } from './lost'
import { DESIGN, type InventoryReadBack, listedIn, listedScreens, type Stage04Memory } from './memory'
import { readFigma, readPen } from './read-back'
import type { DesignScope, DesignSource } from './records'
import { store } from './store'
import { draw, type Prepared, readDesign } from './turn'

const INVERSE_LOGO = LOGO_FILE.replace(/\.svg$/, '-inverse.svg')

interface DesignWork {
  record: Stage04Memory
  drive: Drive
  /** The checkout, on the stage's branch. */
  tree: Tree
  scope: DesignScope
}

/** Does what is left to do, and gives the screens as the design tool shows them. */
export async function design(work: DesignWork): Promise<InventoryReadBack> {
  const { record, drive, tree, scope } = work
  await takePushed(tree)
  const isDrawn = record.progress.step === 'drawn' || record.progress.step === 'read'
  const drawnEarlier = isDrawn ? await readBack(work) : null
  if (drawnEarlier) return drawnEarlier

  await clearUnfinished(record, drive.run, tree)
  await keepHandmadeChanges(record, drive, tree)
  const earlierFiles = await filesBefore(tree.path, AGENT_FILES)
  // An import from Pen.dev replaces the design file as well.
  const replacesDesign = scope.kind === 'import' && scope.source.toolId === 'pen_dev'
  const earlierDesign = replacesDesign ? await readFileOf(tree, PEN_FILE) : null
  const putBack = async () => {
    await stashUnfinished(record, drive.run, tree, [DESIGN_MD]).catch(() => {})
    await earlierFiles.putBack().catch(() => {})
    if (earlierDesign !== null) await replacePenFile(penFile(record, tree), earlierDesign).catch(() => {})
  }

  const agentName = await runAgent(work).catch(async error => {
    await putBack()
    throw error
  })
  const inventory = await readBack(work)
  if (inventory) return inventory
  await putBack()
  throw new PenError(
    `Pen.dev closed while ${agentName} was designing, and what it drew wasn’t saved. Try again to design it again.`,
    'failed',
  )
}

// ── Before the turn ──────────────────────────────────────────────────────────────────────────────────────────────

/** Has the agent draw or read the screens. Gives the agent's name. */
async function runAgent(work: DesignWork): Promise<string> {
  const { record, drive, tree, scope } = work
  if (scope.kind !== 'import') {
    // Later stages would take a design with such a file for an imported one.
    await writeFileOf(tree, SOURCE_FILE, null)
    return draw(record, drive, tree, scope, await prepare(work))
  }
  const { source } = scope
  const importedAt = new Date().toISOString()
  await writeFileOf(tree, SOURCE_FILE, `${JSON.stringify({ ...source, importedAt }, null, 2)}\n`)
  if (source.toolId === 'pen_dev') await openCopy(work, source)
  return readDesign(record, drive, tree, source)
}

/** `onReopened` hears what had to be opened anew, since somebody had closed it. */
function withOpenPen<T>(
  { record, drive: { signal, say }, tree }: DesignWork,
  use: (pen: OpenPen) => Promise<T>,
  onReopened?: PenOptions['onReopened'],
): Promise<T> {
  // Pen.dev may refuse to talk for a minute after the agent has left.
  say('Waiting for Pen.dev…')
  return withPen(penFile(record, tree), { launch: true, signal, say, onReopened }, use)
}

/** Places the logo in the document, and looks what is drawn there already. */
const prepare = (work: DesignWork): Promise<Prepared> =>
  withOpenPen(work, async pen => {
    const { inventory, progress } = work.record
    const frames = await pen.frames()
    const listed = inventory ? listedIn(inventory) : await screensOfEarlierIteration(work, frames)
    const isListed = (screen: string) => listed?.screens.some(({ id }) => id === screen)
    const unlistedFrames = frames.filter(({ screen, reusable }) => screen && !reusable && !isListed(screen))
    return {
      logo: await placeLogoIn(pen, work),
      listed,
      // An earlier turn has left them in the document: no screen on the list has them.
      unfinishedFrames: progress.step === 'ended' ? unlistedFrames : [],
    }
  })

/** The committed screens that the document still has. No run of this iteration has listed them. */
async function screensOfEarlierIteration(
  { record, tree }: DesignWork,
  frames: readonly Frame[],
): Promise<Prepared['listed']> {
  const file = await readFileOf(tree, SCREENS_FILE)
  const listed = file && parseInventory(file, new Set(record.features.map(({ id }) => id)))
  if (!listed) return null
  const screens = matchFrames(listed.screens, frames).filter(({ found }) => found)
  return screens.length ? { ...listed, screens } : null
}

/** Null: there is no logo, or the agent has to rebuild it. */
async function placeLogoIn(pen: OpenPen, { drive, tree }: DesignWork): Promise<PlacedLogo | null> {
  const logo = await readFileOf(tree, LOGO_FILE)
  if (logo === null) return null
  drive.say(`Placing the logo in ${DESIGN}…`)
  return placeLogo(pen, logo, await readFileOf(tree, INVERSE_LOGO)).catch(() => null)
}

/** Puts a copy of the document that the user has picked in place of the project's design, and opens it. */
async function openCopy(work: DesignWork, { label }: DesignSource): Promise<void> {
  const { record, drive, tree } = work
  drive.say(`Copying ${label} into the project…`)
  const pickedDocument = record.step?.file ? await readFile(record.step.file).catch(() => null) : null
  if (pickedDocument === null) throw new Error(`Couldn’t read ${label}. Pick the file again.`)
  // The design from before may have changes that couldn't be committed.
  await tree.stash(`${DESIGN} before an import`, [PEN_FILE])
  if (!(await replacePenFile(penFile(record, tree), pickedDocument))) {
    throw new Error(`${label} isn’t a Pen.dev document Plovin can read.`)
  }
  record.document = null
  // Pen.dev may still show the design from before.
  if (await penRunning()) record.document = await openPenFile(penFile(record, tree))
  await withOpenPen(work, async () => {})
}

// ── After the turn ───────────────────────────────────────────────────────────────────────────────────────────────

/** Reads the screens from the design tool. Null: Pen.dev was closed since the turn, and what the agent had drawn there is lost. */
async function readBack(work: DesignWork): Promise<InventoryReadBack | null> {
  const { record, drive, tree, scope } = work
  const { say, signal, run } = drive
  if (scope.kind === 'import' && scope.source.toolId === 'figma') {
    say('Exporting the screens from Figma…')
    return readFigma(record, tree, listedScreens(record), signal)
  }

  // Only the work of a turn that drew, and wasn't read back yet, can be lost: an import changes nothing in the document.
  const drawnProgress = record.progress.step === 'drawn' && scope.kind !== 'import' ? record.progress : null
  let reopened: 'application' | 'document' | null = null
  const read = async (pen: OpenPen) => {
    const isSaved = drawnProgress !== null && (await isSavedSince(drawnProgress, tree))
    // The agent may have changed screens that were there before, and nobody could tell that from their frames.
    if (reopened === 'application' && drawnProgress && !isSaved && record.inventory) return null
    say('Reading the screens back from Pen.dev…')
    const inventory = await readPen(record, tree, pen, listedScreens(record))
    return drawnProgress && isLost(drawnProgress, inventory, { reopened, isSaved }) ? null : inventory
  }
  const inventory = await withOpenPen(work, read, part => {
    reopened = part
  })
  if (!inventory) store.log(record, run, [line.event({ type: 'lost' })])
  return inventory
}
