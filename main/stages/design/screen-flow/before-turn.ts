// Puts the stage's files in order before an agent works on them: it goes on from what people have made of them, and nothing of
// that can get lost by it.

import { commitStage, type Tree } from '../../../git'
import type { Run } from '../../../session/records'
import { isCopy } from '../../common/documents'
import type { Drive } from '../../common/drive'
import { line } from '../../common/log'
import { pad2, targetOf } from '../../common/record'
import { designsToWait } from '../pen-dev'
import { isOwnFile, readFileOf, writeFileOf } from './files'
import { DESIGN_MD, SCREENS_FILE, SOURCE_FILE } from './inventory'
import { DESCRIPTION, type Stage04Memory } from './memory'
import { saveOutputs } from './outputs'
import { store } from './store'

/** All that an agent writes into the folder. */
export const WRITTEN = [SCREENS_FILE, SOURCE_FILE, DESIGN_MD]

export async function keepHandmade(record: Stage04Memory, { run, env }: Drive, tree: Tree): Promise<void> {
  // An uploaded description is the one that people see.
  const isTheirs = record.artifacts[DESCRIPTION]?.producedByRunId === null
  const file = isTheirs && record.description !== null ? await readFileOf(tree, DESIGN_MD) : null
  if (isTheirs && record.description !== null && !(file !== null && isCopy(record.description, file))) {
    await writeFileOf(tree, DESIGN_MD, record.description)
  }
  const text = record.inventory && (await readFileOf(tree, DESIGN_MD))
  if (text && !isCopy(record.savedDescription ?? '', text)) {
    record.description = text
    // While the file holds half of another one, the uploaded text is what counts.
    await saveOutputs(record, run, null, 'As it was changed by hand').catch(() => {})
  }
  const changed = (await tree.changed()).filter(isOwnFile)
  const leaveOut = await designsToWait(tree.path, changed)
  if (changed.length === leaveOut.length) return
  const subject = `docs(stage-${pad2(record.stage.number)}): keep the design as it was changed by hand`
  await commitStage(targetOf(record), { subject, run }, { env, leaveOut })
}

/** What an agent had begun to write when it was cut off. */
export async function clearHalf(record: Stage04Memory, run: Run, tree: Tree): Promise<void> {
  if (record.progress.step === 'drawing') await stashHalf(record, run, tree, WRITTEN, record.progress.since)
}

/** Somebody else may as well have written into the folder meanwhile. */
export async function stashHalf(
  record: Stage04Memory,
  run: Run,
  tree: Tree,
  files: readonly string[],
  since: string | null = null,
): Promise<void> {
  const entry = await tree.stash('what an agent hadn’t finished', files, since)
  const told = entry ? [line.tool(`What the agent hadn’t finished is kept in git stash: ${entry}`)] : []
  store.log(record, run, [...told, line.event({ type: 'cleared' })])
}
