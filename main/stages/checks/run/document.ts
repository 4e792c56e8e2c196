// Build-result.md: what the checks of a run came to, for people and for the test deployment. It is written when all of them
// are done, and again when the stage is approved.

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
  /** The stage is being approved. */
  approval?: { note: string | null }
}

/** Into the repository and the pipeline service, if it says anything new. Throws when one of them doesn't take it. */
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
  // The last commit may be that of this very document.
  const sha256 = digestOf(`${checkedCode(record)}\n${withoutDate(buildResult({ ...results, commit: null }))}`)
  const last = record.events.findLast(event => event.type === 'artifact')
  if (record.buildResult && last?.type === 'artifact' && last.sha256 === sha256) return
  const note = `Run #${run.number}`
  if (record.checkout) {
    const subject = `docs(stage-${pad2(stage.number)}): ${BUILD_RESULT} (run #${run.number})`
    await commitStageFile(targetOf(record), { subject, run }, { path: BUILD_RESULT_PATH, content }, { env })
  }
  // Last, so that whoever finds it in the log needn't look for the others.
  record.buildResult = await uploadDocument(record, record.buildResult, {
    file: BUILD_RESULT,
    content,
    note,
    run,
  })
  const { id: artifactId, currentVersion: version } = record.buildResult
  log(record, run, { type: 'artifact', artifactId, version, sha256 })
}
