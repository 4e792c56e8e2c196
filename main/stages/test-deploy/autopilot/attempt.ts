// One attempt to mend a failed deployment: by a rule where the failure is known, else by what an agent finds out.

import { STEP_META } from '../../../deploy/steps/table'
import { codeBlock } from '../../common/text'
import type { Job } from '../../common/work'
import { askForFix } from '../chat/operations'
import { movesAddress } from '../chat/proposal'
import { patchSetup } from '../chat/setup'
import { diagnose, diagnosed } from '../diagnosis/diagnose'
import type { Stage08Memory } from '../memory'
import { stepEvent } from '../record/fold'
import type { AutoFixNote, DiagnosisFix } from '../records'
import { store } from '../store'
import { diagnosisOf } from '../view/diagnosis'
import { type Failed, readFailed } from './failed'
import { match } from './match'
import { remedy, retrying } from './remedy'
import { fixes } from './state'

const SHOWN_MS = 100

export function note(record: Stage08Memory, told: Omit<AutoFixNote, 'at'>): void {
  fixes.note(record.project.id, told)
  store.emit(record, SHOWN_MS)
}

/** What is deployed next: a commit, or the failed version again. */
export interface Next {
  sha: string | null
}

const LONGEST_REPLY = 200
const LONGEST_DETAIL = 240

/** `isBack`: a known fix didn't help. Null: nothing follows, and a note tells why. */
export async function attempt(
  record: Stage08Memory,
  failed: Failed,
  isBack: boolean,
  { signal, say }: Job,
): Promise<Next | null> {
  const step = failed.step.key
  const known = isBack ? null : match(await readFailed(record, failed, signal))
  signal.throwIfAborted()
  if (known) {
    say(known.title)
    const told = await remedy(record, known, signal)
    note(record, { step, source: known.rule, title: known.title, ...told })
    return told.outcome === 'applied' ? { sha: null } : null
  }
  const event = stepEvent(record, step)
  if (event?.status === 'failed' && event.failure.unreachable) {
    // No agent brings a network back.
    note(record, { step, source: 'plovin', title: 'Needs you', detail: failed.error, outcome: 'asked' })
    return null
  }
  return investigated(record, failed, { signal, say })
}

async function investigated(
  record: Stage08Memory,
  failed: Failed,
  { signal, say }: Pick<Job, 'signal' | 'say'>,
): Promise<Next | null> {
  const step = failed.step.key
  const tell = (title: string, detail: string, outcome: AutoFixNote['outcome'], source = 'diagnosis') =>
    note(record, { step, source, title, detail, outcome })

  say('No known cause: the agent investigates…')
  const begun = await diagnose(record.project.id)
  if (!begun.ok) {
    tell('Couldn’t start the investigation', begun.error.message, 'failed')
    return null
  }
  await diagnosed(record)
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
  // The agent has read what others have written: where the product is reached is for the user to say.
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
    tell(fix.title, `${diagnosis.rootCause ?? fix.detail} ${retrying(record, step)}`, 'applied')
    return { sha: null }
  }
  if (fix.where !== 'code') {
    const what = fix.where === 'integration' ? 'An integration' : 'The test host'
    const detail = `${what} needs a change Plovin can’t make: ${fix.detail.slice(0, LONGEST_DETAIL)}`
    tell(fix.title, detail, 'asked')
    return null
  }

  say('The agent applies the fix…')
  // The diagnosis has read what any visitor of the product can have written into its log.
  const isTrusted = fixes.of(record.project.id).chosen === true
  const { ok, sha, keptOn, reply } = await askForFix(record.project.id, requestFor(failed, fix), isTrusted)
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

const requestFor = ({ step, error }: Failed, { title, detail, files, patch }: DiagnosisFix): string =>
  [
    `Fix automatically: the test deployment failed at “${STEP_META[step.key].label}” (${error}).`,
    `Apply this fix so it passes: ${title}. ${detail}`,
    ...(files.length ? [`Files: ${files.join(', ')}`] : []),
    ...(patch ? ['Suggested change:', codeBlock(patch, 'diff')] : []),
  ].join('\n')
