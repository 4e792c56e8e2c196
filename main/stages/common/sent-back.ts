// Tells the agent that makes a stage's result anew why a later stage has sent it back.

import { findingsOfRun, placeOf } from './findings'
import { pad2, type StageRecord } from './record'

/** In characters, as for the feedback that a user may write. */
const LONGEST = 4000

/** The reasons and findings as one text. Null: the work wasn't sent back. */
export async function whySentBack({
  project,
  stage,
}: Pick<StageRecord, 'project' | 'stage'>): Promise<string | null> {
  if (!stage.loopReturn) return null
  const { stageNumber, runId, reasons, findingIds } = stage.loopReturn.from
  const sender = project.stages.find(({ number }) => number === stageNumber)
  const senderName = sender ? `Stage ${pad2(sender.number)} · ${sender.name}` : 'A later stage'
  const findingsById = findingIds.length ? await findingsOfRun(runId) : null
  const findings = findingIds.flatMap(id => findingsById?.get(id)?.finding ?? [])
  return [
    `${senderName} has sent this back: what was built from it didn’t pass.`,
    ...reasons,
    ...findings.map(({ title, file, line }) => {
      const place = file ? ` (${placeOf({ file, line })})` : ''
      return `- ${title}${place}`
    }),
  ]
    .join('\n')
    .slice(0, LONGEST)
}
