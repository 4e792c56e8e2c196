// Writes a folder with all that is known of a failure into the agent's copy of the repository, so that the agent needs neither
// commands nor the network. The values of the setup's variables are hidden in it.

import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { StepLine } from '../../../deploy/records'
import { type Checkout, lockedGit, plumbing } from '../../../git'
import { explainSteps } from './explain'
import { type FailedDeployment, placeOf } from './failure'

export const CONTEXT_FOLDER = '.plovin-diagnosis'
const MOST_LINES = 2000
const LONGEST_DIFF = 200_000

interface ContextFacts {
  failure: FailedDeployment
  host: string
  /** Tells the agent when the copy isn't the commit that was deployed. Null: it is. */
  note: string | null
  history: string
  mask(text: string): string
}

export async function writeContext(folder: string, gathered: ContextFacts): Promise<void> {
  const { failure, host, note, history, mask } = gathered
  const { plan, setup } = failure
  const { envKeys, ...values } = setup ?? {}
  const setupFacts = { setup: setup && { ...values, variables: envKeys }, plan, vercel: plan?.vercel ?? null }
  const files = {
    'failure.md': failureText(failure, note),
    'step-log.txt': logText(failure.log),
    'host.txt': host,
    'setup.json': JSON.stringify(setupFacts, null, 2),
    'git.txt': history,
  }
  const contextFolder = join(folder, CONTEXT_FOLDER)
  // The repository may have a folder of that name already.
  await rm(contextFolder, { recursive: true, force: true })
  await mkdir(contextFolder)
  await Promise.all(
    Object.entries(files).map(([name, text]) => writeFile(join(contextFolder, name), mask(text))),
  )
}

/** "Phase 2 · Checkout", or an empty text when the deployment is no preview. */
export const phaseText = ({ phase }: Pick<FailedDeployment, 'phase'>): string =>
  phase ? `Phase ${phase.number} · ${phase.name}` : ''

function failureText(failure: FailedDeployment, note: string | null): string {
  const { project, version, commit, steps, step, plan, setup } = failure
  const preview = failure.phase ? ` — ${phaseText(failure)}, a preview of a merged implementation phase` : ''
  const commitNote = commit ? ` (commit ${commit})` : ''
  const compose =
    plan?.compose ?? (setup?.composeFile ? { file: setup.composeFile, service: setup.composeService } : null)
  return [
    `# Failed test deployment of ${project}`,
    '',
    `- Deployed: ${version}${commitNote}${preview}`,
    `- Failed at step ${placeOf(failure)}: ${step.label}`,
    `- Error: ${step.error ?? '(none recorded)'}`,
    ...(step.likelyCauses.length
      ? ['- Plovin’s guesses:', ...step.likelyCauses.map(cause => `  - ${cause}`)]
      : []),
    ...(note ? [`- Note: ${note}`] : []),
    ...(compose && failure.route === 'docker'
      ? [
          `- This environment deploys the services of ${compose.file} (the routed one: ${compose.service}): the build and start steps below work on them, not on a single Dockerfile.`,
        ]
      : []),
    '',
    '## Steps',
    '',
    ...steps.flatMap(({ label, status, detail, error }, index) => [
      `${index + 1}. ${label} — ${status}`,
      ...(detail ? [`   ${detail}`] : []),
      ...(error ? [`   error: ${error}`] : []),
    ]),
    '',
    '## What each step does',
    '',
    ...explainSteps({ ...failure, host: plan?.host ?? null }),
    '',
    'Beside this file: step-log.txt (what the failed step has said), host.txt (what was read on the test host), setup.json (the environment’s setup and the deployment’s plan) and git.txt (the latest commits, and what has changed since the version that is live).',
    '',
  ].join('\n')
}

function logText(log: readonly StepLine[]): string {
  if (!log.length) return '(the step wrote no output)\n'
  const shownLines = log.slice(-MOST_LINES)
  const omittedCount = log.length - shownLines.length
  return [
    ...(omittedCount ? [`(the first ${omittedCount} lines are left out)`] : []),
    ...shownLines.map(({ t, level, text }) =>
      level === 'info' ? `${t}  ${text}` : `${t}  [${level}] ${text}`,
    ),
    '',
  ].join('\n')
}

/** Keeps git from running programs that the repository's own settings name. */
const PLAIN = ['--no-ext-diff', '--no-textconv', '--no-color']

/** The latest commits, and the changes since the live version: the agent can't run git itself. */
export const readHistory = (checkout: Checkout, commit: string, live: string | null): Promise<string> =>
  lockedGit(checkout, async handle => {
    const say = async (...args: string[]) => (await plumbing.git(handle, args)).stdout.trimEnd()
    const log = await say(
      'log',
      '-20',
      '--stat',
      ...PLAIN,
      '--format=%n%h %ad %s',
      '--date=short',
      commit,
      '--',
    )
    const since =
      live && live !== commit && (await plumbing.sha(handle, live))
        ? await say('diff', '--stat', '--patch', ...PLAIN, live, commit, '--')
        : ''
    return [
      '## The latest commits',
      log || '(none)',
      '',
      ...(since
        ? [
            `## Changed since the version that is live (${live?.slice(0, 7)})`,
            since.slice(0, LONGEST_DIFF),
            '',
          ]
        : []),
    ].join('\n')
  })
