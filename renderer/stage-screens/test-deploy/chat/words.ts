/** Texts around the conversation with the agent about the deployment: tags, examples, and where its commits are. */
import type { AgentCommit, DeployChatMessage, Stage08View } from '../../../../main/stages/test-deploy/records'
import { shortSha } from '../../common/words'

/** The tag beside the agent's name, by the kind of its reply. */
export const TAG: Record<NonNullable<DeployChatMessage['kind']>, { label: string; tone: string }> = {
  answer: { label: 'answered', tone: 'muted' },
  changed: { label: 'changed', tone: 'success' },
  blocked: { label: 'needs you', tone: 'warning' },
  failed: { label: 'didn’t finish', tone: 'danger' },
  stopped: { label: 'stopped', tone: 'muted' },
}

const EXAMPLES = [
  'Use port 3000 for the container',
  'Give the HEALTHCHECK time to start',
  'What does this deployment need to pass?',
]
const VERCEL_EXAMPLES = [
  'Why did the build on Vercel fail?',
  'Which variables does the app need?',
  'What does this deployment need to pass?',
]

export const examplesFor = (route: Stage08View['route']) => (route === 'vercel' ? VERCEL_EXAMPLES : EXAMPLES)

/** Tells what the button “Deploy the changes” will do. */
export function deployHint({
  agent: { undeployed },
  early,
  deployment,
  phase,
  retryFrom,
}: Pick<Stage08View, 'agent' | 'early' | 'deployment' | 'phase' | 'retryFrom'>): string {
  if (undeployed?.sha) {
    const preview = early && deployment?.phase ? ` as a preview of Phase ${deployment.phase.number}` : ''
    return `Deploys ${shortSha(undeployed.sha)}${preview}.`
  }
  if (undeployed?.rebuild) return 'Deploys again (the image is rebuilt).'
  return phase === 'failed' && retryFrom
    ? 'Retries from the failed step with the new setup.'
    : 'Deploys again with the new setup.'
}

/** Where the agent's commit is, as “pushed to main”. */
export function whereCommitIs({
  pushed,
  pushError,
  branch,
  keptOn,
  waits,
}: Pick<AgentCommit, 'pushed' | 'pushError' | 'branch' | 'keptOn' | 'waits'>): string {
  if (pushed) return waits ? `in a pull request to ${branch}` : `pushed to ${branch}`
  // The agent had read what the product prints, which strangers may have written. So its change isn't pushed unless the user deploys it.
  if (keptOn && pushError === null) return `kept on ${keptOn} until you deploy it`
  const problem = `not pushed (${pushError ?? 'push failed'})`
  return keptOn ? `${problem} — kept on ${keptOn}` : problem
}
