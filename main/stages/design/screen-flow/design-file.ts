// Keeps the design file level with the branch, where colleagues may have put a newer design, while Pen.dev has a copy of its own in
// memory. Two designs can't be merged by lines, so one of them wins, and the other is kept.

import { fileVersion, type Tree } from '../../../git'
import { readDocument } from '../../common/documents'
import { noteShown, outdatedBy, PEN_FILE, type PenFile, penFileDigest } from '../pen-dev'
import { isOwnFile } from './files'
import { DESIGN, type Stage04Memory } from './memory'

/** The design file in the folder of `tree`, with all that is needed to open it in Pen.dev. */
export function penFile(record: Stage04Memory, { path }: Pick<Tree, 'path'>): PenFile {
  return {
    checkout: path,
    projectId: record.project.id,
    live: record.document,
    async uploaded() {
      const artifact = record.artifacts[DESIGN]
      return artifact ? (await readDocument(artifact)).content : null
    },
  }
}

/** Whether the folder has another design than the one that people are shown, and nobody has changed it there. */
export async function hasOlderDesign({ inventory }: Stage04Memory, folder: string): Promise<boolean> {
  if (!inventory?.design) return false
  if ((await penFileDigest(folder)) === inventory.design) return false
  const { committed, here } = await fileVersion(folder, PEN_FILE)
  return committed === here
}

/** Brings what others have pushed into the folder. Throws when their design and the one here have both changed. */
export async function takePushed(tree: Tree): Promise<void> {
  // Before anything is fetched: until then, Pen.dev can only show the design that is in the folder.
  await noteShown(tree.path)
  const rival = await tree.rivalVersion(PEN_FILE)
  if (!rival) return tree.catchUp()
  throw new Error(
    `${rival.by ?? 'Somebody else'} has changed ${DESIGN}. Save yours under another name, then open it again.`,
  )
}

/** Brings the branch's newest design into the folder, to be opened. A design that was changed here meanwhile goes into git's stash. */
export async function takeNewest(tree: Tree): Promise<void> {
  await noteShown(tree.path)
  const label = `${DESIGN} before a colleague’s`
  if (await tree.rivalVersion(PEN_FILE)) {
    await tree.stash(label, (await tree.changedFiles()).filter(isOwnFile))
    await tree.takeTheirs()
  } else {
    await tree.catchUp()
  }
  // Pen.dev shows a version from before the newest commit. What was saved from there would undo that commit's design.
  if ((await outdatedBy(tree.path)) === 'commit') await tree.stash(label, [PEN_FILE])
}
