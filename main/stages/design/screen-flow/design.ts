// How a run gets its screens: the right document is opened, the agent draws in it or reads it, and what is there then is read
// back. Whatever was done before a stop or a crash isn't done again.

import { readFile } from 'node:fs/promises'
import type { Tree } from '../../../git'
import type { Drive } from '../../common/drive'
import { line } from '../../common/log'
import {
  type OpenPen,
  openPenFile,
  PEN_FILE,
  PenError,
  penRunning,
  replacePenFile,
  withPen,
} from '../pen-dev'
import { keepUp, penFile } from './design-file'
import { readFileOf, setAside, writeFileOf } from './files'
import { DESIGN_MD, LOGO_FILE, SCREENS_FILE, SOURCE_FILE } from './inventory'
import { type PlacedLogo, placeLogo } from './logo/place'
import { DESIGN, listedScreens, type ReadInventory, type Stage04Memory } from './memory'
import { readFigma, readPen } from './read-back'
import type { DesignScope, DesignSource } from './records'
import { store } from './store'
import { draw, readDesign } from './turn'

const INVERSE_LOGO = LOGO_FILE.replace(/\.svg$/, '-inverse.svg')

export interface DesignWork {
  r: Stage04Memory
  drive: Drive
  /** The checkout, on the stage's branch. */
  tree: Tree
  scope: DesignScope
}

/** Does what is left to do, and gives the screens as the design tool shows them. */
export async function design(work: DesignWork): Promise<ReadInventory> {
  const { r, tree, scope } = work
  await keepUp(tree)
  const done = r.due === 'draw' ? null : await readBack(work)
  if (done) return done

  const { description } = r
  const putFilesBack = await setAside(tree, [SCREENS_FILE, SOURCE_FILE, DESIGN_MD])
  const isCopied = scope.kind === 'import' && scope.source.toolId === 'pen_dev'
  const earlier = isCopied ? await readFileOf(tree, PEN_FILE) : null
  const putBack = async () => {
    r.description = description
    await putFilesBack().catch(() => {})
    if (earlier !== null) await replacePenFile(penFile(r, tree), earlier).catch(() => {})
  }
  const agent = await turn(work).catch(async error => {
    await putBack()
    throw error
  })
  const inventory = await readBack(work)
  if (inventory) return inventory
  await putBack()
  throw new PenError(
    `Pen.dev closed while ${agent} was designing, and what it drew wasn’t saved. Try again to design it again.`,
    'failed',
  )
}

// ── Before the turn ──────────────────────────────────────────────────────────────────────────────────────────────

/** Gives the agent's name. */
async function turn(work: DesignWork): Promise<string> {
  const { r, drive, tree, scope } = work
  if (scope.kind !== 'import') {
    // Later stages read from it which tool has the design.
    await writeFileOf(tree, SOURCE_FILE, null)
    return draw(r, drive, tree, scope, await openWithLogo(work))
  }
  const { source } = scope
  const importedAt = new Date().toISOString()
  await writeFileOf(tree, SOURCE_FILE, `${JSON.stringify({ ...source, importedAt }, null, 2)}\n`)
  if (source.toolId === 'pen_dev') await openCopy(work, source)
  return readDesign(r, drive, tree, source)
}

function inPen<T>(
  { r, drive: { signal, say }, tree }: DesignWork,
  use: (pen: OpenPen) => Promise<T>,
  relaunched?: () => void,
): Promise<T> {
  // It may refuse to talk for a minute after the agent has left.
  say('Waiting for Pen.dev…')
  return withPen(penFile(r, tree), { launch: true, signal, say, relaunched }, use)
}

/** Null: the agent has to rebuild the logo from its file, or there is none. */
const openWithLogo = (work: DesignWork): Promise<PlacedLogo | null> =>
  inPen(work, async pen => {
    const { drive, tree } = work
    const logo = await readFileOf(tree, LOGO_FILE)
    if (logo === null) return null
    drive.say(`Placing the logo in ${DESIGN}…`)
    return placeLogo(pen, logo, await readFileOf(tree, INVERSE_LOGO)).catch(() => null)
  })

async function openCopy(work: DesignWork, { label }: DesignSource): Promise<void> {
  const { r, drive, tree } = work
  drive.say(`Copying ${label} into the project…`)
  const text = r.step?.file ? await readFile(r.step.file, 'utf8').catch(() => null) : null
  if (text === null) throw new Error(`Couldn’t read ${label}. Pick the file again.`)
  if (!(await replacePenFile(penFile(r, tree), text)))
    throw new Error(`${label} isn’t a Pen.dev document Plovin can read.`)
  r.document = null
  // It may have the one open that was there before.
  if (await penRunning()) r.document = await openPenFile(penFile(r, tree))
  await inPen(work, async () => {})
}

// ── After the turn ───────────────────────────────────────────────────────────────────────────────────────────────

/** Null: Pen.dev was closed in between, and with it went what the agent had drawn there. */
async function readBack(work: DesignWork): Promise<ReadInventory | null> {
  const { r, drive, tree, scope } = work
  const { say, signal, run } = drive
  if (scope.kind === 'import' && scope.source.toolId === 'figma') {
    say('Exporting the screens from Figma…')
    return readFigma(r, tree, listedScreens(r), signal)
  }
  // What was read back once is in the file, and an import changes nothing.
  const mayBeLost = r.due === 'read' && scope.kind !== 'import'
  let wasClosed = false
  const read = async (pen: OpenPen) => {
    // Nobody can tell whether the changes of earlier screens were saved.
    if (wasClosed && mayBeLost && r.inventory) return null
    say('Reading the screens back from Pen.dev…')
    const inventory = await readPen(r, tree, pen, listedScreens(r))
    const found = inventory.screens.filter(screen => screen.found).length
    // The document alone may have been closed as well.
    const isThere = wasClosed ? found === inventory.screens.length : found > 0
    return isThere || !mayBeLost ? inventory : null
  }
  const inventory = await inPen(work, read, () => {
    wasClosed = true
  })
  if (!inventory) store.log(r, run, [line.event({ type: 'lost' })])
  return inventory
}
