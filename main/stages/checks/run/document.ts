// Writes Build-result.md into the repository and the pipeline service, when all checks of a run are done, and again when the stage is
// approved.

import type { Env } from '../../../core/platform'
import { commitStageFile } from '../../../git'
import type { Run } from '../../../session/records'
import { digestOf, uploadDocument } from '../../common/documents'
import { pad2, targetOf } from '../../common/record'
import { buildResult, withoutDate } from '../document/build-result'
import { checkedCode, hasOldResults } from '../gate'
import type { Stage07Memory } from '../memory'
import { BUILD_RESULT, BUILD_RESULT_PATH, log } from '../store'
import { viewCheck } from '../view'

interface ResultOptions {
  run: Run
  env: Env
  /** Only when the stage is being approved. */
  approval?: { note: string | null }
}

/** Writes the document if it says anything new. Throws when the repository or the service doesn't take it. */
export async function writeBuildResult(
  record: Stage07Memory,
  { run, env, approval }: ResultOptions,
): Promise<void> {
  const { project, stage, commit, testedWith: testing } = record
  const results = {
    projectName: project.name,
    repository: record.github ?? project.facts.repository ?? '',
    stage,
    run,
    commit,
    testing,
    isOutdated: hasOldResults(record),
    checks: record.checks.map(row => viewCheck(record, row)),
    ...(approval && { approval }),
  }
  const content = buildResult(results)

  // The digest leaves out the commit: writing the document makes a new one, and that alone is no reason to write it again.
  const comparable = withoutDate(buildResult({ ...results, commit: null }))
  const sha256 = digestOf(`${checkedCode(record)}\n${comparable}`)
  const lastWritten = record.events.findLast(event => event.type === 'artifact')
  if (record.buildResult && lastWritten?.type === 'artifact' && lastWritten.sha256 === sha256) return

  const note = `Run #${run.number}`
  if (record.checkout) {
    const subject = `docs(stage-${pad2(stage.number)}): ${BUILD_RESULT} (run #${run.number})`
    await commitStageFile(targetOf(record), { subject, run }, { path: BUILD_RESULT_PATH, content }, { env })
  }
  // Uploaded and logged last: when the log has the event, the document is in the repository and the service.
  record.buildResult = await uploadDocument(record, record.buildResult, {
    file: BUILD_RESULT,
    content,
    note,
    run,
  })
  const { id: artifactId, currentVersion: version } = record.buildResult
  log(record, run, { type: 'artifact', artifactId, version, sha256 })
}
