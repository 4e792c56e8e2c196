// Makes one attempt to mend a failed deployment. A known failure has a rule that tells what helps; of all others, an agent
// finds the cause.

import { STEP_META } from '../../../deploy/steps/table'
import { codeBlock } from '../../common/text'
import type { Job } from '../../common/work'
import { askForFix } from '../chat/operations'
import { movesAddress } from '../chat/proposal'
import { patchSetup } from '../chat/setup'
import { diagnose, waitForDiagnosis } from '../diagnosis/diagnose'
import type { Stage08Memory } from '../memory'
import { stepEvent } from '../record/fold'
import type { AutoFixNote, DiagnosisFix } from '../records'
import { store } from '../store'
import { diagnosisOf } from '../view/diagnosis'
import { type FailedStep, readFailureFacts } from './failed'
import { match } from './match'
import { applyRemedy, retryingText } from './remedy'
import { autoFixes } from './state'

/** The screen gets several notes in a row at once, after so many milliseconds. */
const SHOWN_MS = 100

export function noteFix(record: Stage08Memory, fixNote: Omit<AutoFixNote, 'at'>): void {
  autoFixes.note(record.project.id, fixNote)
  store.emit(record, SHOWN_MS)
}

/** What is deployed after a fix: this commit, or the failed version again when there is no new commit. */
export interface NextDeployment {
  sha: string | null
}

const LONGEST_REPLY = 200
const LONGEST_DETAIL = 240

/** `hasComeBack`: the known fix was tried and didn't help. Null: nothing is deployed next, and a note tells why. */
export async function tryToFix(
  record: Stage08Memory,
  failed: FailedStep,
  hasComeBack: boolean,
  { signal, say }: Job,
): Promise<NextDeployment | null> {
  const step = failed.step.key
  const knownFailure = hasComeBack ? null : match(await readFailureFacts(record, failed, signal))
  signal.throwIfAborted()
  if (knownFailure) {
    say(knownFailure.title)
    const result = await applyRemedy(record, knownFailure, signal)
    noteFix(record, { step, source: knownFailure.rule, title: knownFailure.title, ...result })
    return result.outcome === 'applied' ? { sha: null } : null
  }
  const event = stepEvent(record, step)
  if (event?.status === 'failed' && event.failure.unreachable) {
    // A tool can't be reached, and no agent can change that.
    noteFix(record, { step, source: 'plovin', title: 'Needs you', detail: failed.error, outcome: 'asked' })
    return null
  }
  return fixByAgent(record, failed, { signal, say })
}

/** An agent investigates first. What it suggests is then put into the setup, or another agent changes the code. */
async function fixByAgent(
  record: Stage08Memory,
  failed: FailedStep,
  { signal, say }: Pick<Job, 'signal' | 'say'>,
): Promise<NextDeployment | null> {
  const step = failed.step.key
  const tell = (title: string, detail: string, outcome: AutoFixNote['outcome'], source = 'diagnosis') =>
    noteFix(record, { step, source, title, detail, outcome })

  say('No known cause: the agent investigates…')
  const begun = await diagnose(record.project.id)
  if (!begun.ok) {
    tell('Couldn’t start the investigation', begun.error.message, 'failed')
    return null
  }
  await waitForDiagnosis(record)
  signal.throwIfAborted()

  const diagnosis = diagnosisOf(record)
  const fix = diagnosis?.status === 'done' ? diagnosis.fixes[0] : null
  if (!diagnosis || !fix) {
    const title = diagnosis?.summary ?? 'The investigation found no fix'
    tell(title, diagnosis?.error ?? 'See the diagnosis under the failed step.', 'asked')
    return null
  }
  if (diagnosis.confidence === 'low') {
    const detail = 'Low confidence: left for you to decide (the diagnosis is under the failed step).'
    tell(fix.title, detail, 'asked')
    return null
  }
  // The agent has read texts of strangers, such as the product's log. So only the user may change where the product is reached.
  if (movesAddress(fix.setup)) {
    const detail = 'It moves an address: apply it under the failed step if it’s right.'
    tell(fix.title, detail, 'asked')
    return null
  }

  if (fix.setup && Object.keys(fix.setup).length) {
    const saved = await patchSetup(record, fix.setup)
    if (!saved.ok) {
      tell(fix.title, `Couldn’t change the setup: ${saved.error.message}`, 'failed')
      return null
    }
    tell(fix.title, `${diagnosis.rootCause ?? fix.detail} ${retryingText(record, step)}`, 'applied')
    return { sha: null }
  }
  if (fix.where !== 'code') {
    const place = fix.where === 'integration' ? 'An integration' : 'The test host'
    const detail = `${place} needs a change Plovin can’t make: ${fix.detail.slice(0, LONGEST_DETAIL)}`
    tell(fix.title, detail, 'asked')
    return null
  }

  say('The agent applies the fix…')
  // The diagnosis is based on the product's log, into which any visitor can write. So the fix is only published without a click
  // when the user has switched automatic fixes on.
  const mayPublish = autoFixes.stateOf(record.project.id).chosen === true
  const { ok, sha, keptOn, reply } = await askForFix(record.project.id, fixRequest(failed, fix), mayPublish)
  signal.throwIfAborted()
  if (!ok || !sha) {
    tell(fix.title, `The agent didn’t commit a fix: ${reply.slice(0, LONGEST_REPLY)}`, 'failed', 'agent')
    return null
  }
  const version = sha.slice(0, 7)
  if (keptOn) {
    const detail = `Committed ${version}. It waits for you: look at it in the Agent block, then deploy the changes.`
    tell(fix.title, detail, 'asked', 'agent')
    return null
  }
  tell(fix.title, `Committed ${version} and pushed it; deploying it.`, 'applied', 'agent')
  return { sha }
}

const fixRequest = ({ step, error }: FailedStep, { title, detail, files, patch }: DiagnosisFix): string =>
  [
    `Fix automatically: the test deployment failed at “${STEP_META[step.key].label}” (${error}).`,
    `Apply this fix so it passes: ${title}. ${detail}`,
    ...(files.length ? [`Files: ${files.join(', ')}`] : []),
    ...(patch ? ['Suggested change:', codeBlock(patch, 'diff')] : []),
  ].join('\n')
