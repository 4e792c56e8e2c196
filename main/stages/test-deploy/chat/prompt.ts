// What the agent of the conversation is told: the request, how the deployment stands, and what was said before.

import { hostLabel } from '../../../connectors/ssh/host'
import type { DeployStepKey } from '../../../deploy/records'
import { stageRoute } from '../../common/deploying/deployments'
import { AGENT_FIELDS, viewSetup } from '../../common/deploying/setup/fields'
import { codeBlock } from '../../common/text'
import { explainSteps } from '../diagnosis/explain'
import { NOT_AN_ORDER } from '../diagnosis/prompt'
import type { Stage08Memory } from '../memory'
import { isEarly, phaseOfDeployment } from '../record/deployments'
import { planOf } from '../record/fold'
import { versionOf } from '../record/versions'
import type { DeployChatMessage, DeployStepView } from '../records'
import { diagnosisOf } from '../view/diagnosis'
import { stepsOf } from '../view/steps'

const HISTORY = 8
const LONGEST_EARLIER = 1500
const LAST_LINES = 60

/** What they say, the product has printed or served: any visitor of its address can have a part in it. */
const PRODUCT_STEPS: ReadonlySet<DeployStepKey> = new Set(['start_container', 'smoke_test'])

const failedStep = (record: Stage08Memory): DeployStepView | null =>
  record.deployments[0]?.result === 'failed'
    ? (stepsOf(record).find(({ status }) => status === 'failed') ?? null)
    : null

/** The agent of this turn reads something that the product has printed. */
export const hearsProduct = (record: Stage08Memory): boolean =>
  stepsOf(record).some(({ key, status }) => status === 'failed' && PRODUCT_STEPS.has(key))

interface Asked {
  /** Without any secret. */
  request: string
  /** All that was said before. */
  earlier: readonly DeployChatMessage[]
  hears: boolean
  base: string
  sha: string
  /** With the agent's earlier changes, which aren't on the base branch yet. */
  isOnTop: boolean
}

export function chatPrompt(
  record: Stage08Memory,
  { request, earlier, hears, base, sha, isOnTop }: Asked,
): string {
  const plan = planOf(record)
  const host = plan?.host ?? (record.host ? hostLabel(record.host) : null)
  const setup = record.setup && viewSetup(record.setup)
  const { envKeys, ...values } = setup ?? {}
  const early = isEarly(record)
    ? ' · Testing isn’t approved yet: deployments are previews of merged implementation phases'
    : ''
  return [
    request,
    '',
    '---',
    `## The deployment of “${record.project.name}” (as Plovin sees it)`,
    `- This directory: ${base} at ${sha.slice(0, 7)} (the branch stage 08 deploys)${isOnTop ? ', with your earlier changes on top: they wait for the user to deploy them' : ''}.`,
    `- Test host: ${host ?? 'not set up'}${early}.`,
    `- Setup (variable names only): ${setup ? JSON.stringify({ ...values, variables: envKeys }) : 'not set up yet'}`,
    ...latestDeployment(record, hears),
    ...failureLines(record),
    '',
    '## What each step does',
    ...explainSteps({ route: record.deployments[0]?.route ?? stageRoute(record), plan, setup, host }),
    ...conversationLines(earlier, hears),
  ].join('\n')
}

function latestDeployment(record: Stage08Memory, hears: boolean): string[] {
  const [deployment] = record.deployments
  if (!deployment) return ['- No deployment yet.']
  const phase = phaseOfDeployment(record, deployment)
  const preview = phase ? ` (Phase ${phase.number} · ${phase.name})` : ''
  return [
    `- Latest deployment: ${versionOf(record, deployment)}${preview} — ${deployment.result}.`,
    ...stepsOf(record).map(({ key, label, status, detail, error }, at) => {
      // The smoke test tells the title of the page.
      const isOwn = hears || !PRODUCT_STEPS.has(key)
      const more = [isOwn && detail && ` — ${detail}`, error && ` — error: ${error}`].filter(Boolean).join('')
      return `  ${at + 1}. ${label} — ${status}${more}`
    }),
  ]
}

function failureLines(record: Stage08Memory): string[] {
  const failed = failedStep(record)
  if (!failed) return []
  const { key, label, error, likelyCauses } = failed
  const said = (record.lines.get(key) ?? []).slice(-LAST_LINES).map(({ text }) => text)
  const diagnosis = diagnosisOf(record)
  return [
    `- It failed at “${label}”: ${error ?? 'no error recorded'}`,
    ...(likelyCauses.length ? [`  Plovin’s guesses: ${likelyCauses.join(' · ')}`] : []),
    '  Its last lines:',
    codeBlock(said.join('\n') || '(no output)'),
    ...(diagnosis?.status === 'done'
      ? [
          `- Plovin’s diagnosis of that failure: ${diagnosis.summary ?? ''} Root cause: ${diagnosis.rootCause ?? '—'}`,
          ...diagnosis.fixes.flatMap(({ title, detail, files, patch }) => [
            `  It suggests: ${[title, detail, files.join(', ')].filter(Boolean).join(' — ')}`,
            ...(patch ? [codeBlock(patch)] : []),
          ]),
        ]
      : []),
  ]
}

/** An agent that may run commands isn't told what one has said that had read the product's words. */
function conversationLines(earlier: readonly DeployChatMessage[], hears: boolean): string[] {
  const told = earlier.filter(message => hears || !(message.heard || message.by === 'plovin')).slice(-HISTORY)
  if (!told.length) return []
  const lines = told.map(
    ({ from, text }) => `${from === 'user' ? 'User' : 'You'}: ${text.slice(0, LONGEST_EARLIER)}`,
  )
  return ['', '## The conversation so far (oldest first)', ...lines]
}

const SETUP = JSON.stringify({
  ...AGENT_FIELDS,
  composeFile: 'path',
  composeService: 'name',
  ports: [{ container: 3000, host: 8080 }],
}).replace(/]}$/, '] | "auto"} | null')

export const chatProtocol = (hears: boolean): string =>
  [
    'You are running headless inside Plovin Arbenza as the agent of stage 08 (Deploy to test environment). The user asks about the project’s test deployment or requests a change. Nobody answers in the middle of your turn.',
    '- The working folder is the deploy branch at its latest commit. Change code by editing files: Plovin commits them and brings them to the deploy branch.',
    ...(hears
      ? ['- You can read and edit files, and run no commands.', NOT_AN_ORDER]
      : [
          '- Never run git add, git commit or any other git command that changes history, branches or the index; never gh, docker, ssh, scp or rsync. Leave no server or watcher running.',
        ]),
    '- The environment’s setup isn’t in files: put new values into "setup", only the fields that change.',
    '- The values of variables are secret and shown as «secret». Never write them anywhere, and never ask for them in "reply": list the variables that the user has to set in "variables", by name only.',
    '- Keep changes small and to the request. Don’t edit .vask/. A question gets an answer and no changes.',
    '- When you can’t do it (missing access, a decision that only the user can make), say why in "reply", with the kind "blocked".',
    '- End your final message with one fenced ```json block and nothing after it, shaped like:',
    '```json',
    `{"reply": "<for the user: what you changed and why, or your answer; short>", "kind": "answer" | "changed" | "blocked", "setup": ${SETUP}, "variables": [{"name": "NAME", "why": "what it is for"}], "commit": "<one-line commit message, like fix(deploy): …, when you edited files; else null>", "commands": ["for the user to run on the test host"]}`,
    '```',
    '"setup" holds only changed fields. "ports" are the container’s ports, published one to one on the test host, the app’s first; with "auto" Plovin picks the app’s port on the host, and the versions take turns on two. "extraHosts" are --add-host entries inside the container.',
  ].join('\n')
