// Puts the stage's files in order before an agent works on them: what people have changed by hand is committed, so that the agent goes
// on from it and can't lose it, and what an earlier agent hadn't finished is put aside.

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

/** The files that an agent writes. */
export const AGENT_FILES = [SCREENS_FILE, SOURCE_FILE, DESIGN_MD]

export async function keepHandmadeChanges(
  record: Stage04Memory,
  { run, env }: Drive,
  tree: Tree,
): Promise<void> {
  // People see a description that somebody has uploaded by hand, so the agent has to find that one in the folder.
  const wasUploadedByHand = record.artifacts[DESCRIPTION]?.producedByRunId === null
  if (wasUploadedByHand && record.description !== null) {
    const text = await readFileOf(tree, DESIGN_MD)
    if (text === null || !isCopy(record.description, text)) {
      await writeFileOf(tree, DESIGN_MD, record.description)
    }
  }

  // The uploaded text has marks in place of secrets. So `isCopy` tells whether the file is still the same document.
  const text = record.inventory && (await readFileOf(tree, DESIGN_MD))
  if (text && !isCopy(record.savedDescription ?? '', text)) {
    record.description = text
    // Uploaded at once: while an agent writes the file, people are shown the uploaded text.
    await saveOutputs(record, run, null, 'As it was changed by hand').catch(() => {})
  }

  const changed = (await tree.changedFiles()).filter(isOwnFile)
  const leaveOut = await designsToWait(tree.path, changed)
  if (changed.length === leaveOut.length) return
  const subject = `docs(stage-${pad2(record.stage.number)}): keep the design as it was changed by hand`
  await commitStage(targetOf(record), { subject, run }, { env, leaveOut })
}

/** Puts aside what an agent had begun to write when it was cut off. */
export async function clearUnfinished(record: Stage04Memory, run: Run, tree: Tree): Promise<void> {
  if (record.progress.step === 'drawing') {
    await stashUnfinished(record, run, tree, AGENT_FILES, record.progress.since)
  }
}

/**
 * Keeps the changes in git's stash in place of deleting them: some may be people's own. With the commit `since`, also those that were
 * committed after it because another stage took the folder.
 */
export async function stashUnfinished(
  record: Stage04Memory,
  run: Run,
  tree: Tree,
  files: readonly string[],
  since: string | null = null,
): Promise<void> {
  const entry = await tree.stash('what an agent hadn’t finished', files, since)
  const notice = entry ? [line.tool(`What the agent hadn’t finished is kept in git stash: ${entry}`)] : []
  store.log(record, run, [...notice, line.event({ type: 'cleared' })])
}
