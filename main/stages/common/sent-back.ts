// Why a later stage has sent the work back, for the agent that makes the result anew.

import { findingsOfRun, placeOf } from './findings'
import { pad2, type StageRecord } from './record'

/** As much as a user may say. */
const LONGEST = 4000

/** Null: nobody has sent it back. */
export async function sentBack({
  project,
  stage,
}: Pick<StageRecord, 'project' | 'stage'>): Promise<string | null> {
  if (!stage.loopReturn) return null
  const { stageNumber, runId, reasons, findingIds } = stage.loopReturn.from
  const sender = project.stages.find(({ number }) => number === stageNumber)
  const who = sender ? `Stage ${pad2(sender.number)} · ${sender.name}` : 'A later stage'
  const found = findingIds.length ? await findingsOfRun(runId) : null
  const findings = findingIds.flatMap(id => found?.get(id)?.finding ?? [])
  return [
    `${who} has sent this back: what was built from it didn’t pass.`,
    ...reasons,
    ...findings.map(({ title, file, line }) => `- ${title}${file ? ` (${placeOf({ file, line })})` : ''}`),
  ]
    .join('\n')
    .slice(0, LONGEST)
}
