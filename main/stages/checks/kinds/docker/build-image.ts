// Builds the product's image. When that fails, this tells whether the product is the reason, or this computer.

import { existsSync } from 'node:fs'
import { join, posix } from 'node:path'
import { ENGINE_IS_OFF } from '../../../../connectors'
import type { ChildRunResult } from '../../../../core/process'
import { failedLine } from '../../../../deploy/host/build-on-host'
import { MAKES_ROOM } from '../../../../deploy/host/transfer-image'
import { readInside } from '../../../../git'
import type { Found } from '../../../common/records'
import type { CheckContext } from '../../definition'
import { finding, setupFinding } from '../../findings/finding'
import { minutesText, tail } from '../../findings/words'
import type { CheckOutcome } from '../../records'
import { ciLabels, ciSlug, type Docker } from './engine'

/** "plovin-ci/shop:1a2b3c4" */
export const imageTag = ({ commit, repo }: Pick<CheckContext, 'commit' | 'repo'>): string =>
  `plovin-ci/${ciSlug({ repo })}:${commit?.sha.slice(0, 7) ?? 'local'}`

/** `file` is the Dockerfile's path in the folder that the image is built from. */
export const buildArgs = (context: CheckContext, file: string): string[] => [
  'build',
  '--progress=plain',
  ...ciLabels(context),
  '-t',
  imageTag(context),
  '-f',
  file,
  '.',
]

/** Builds from a copy of what an approval would merge, as a deployment does. Null: the image is built. */
export const buildImage = (context: CheckContext, docker: Docker) =>
  context.asMerged(async folder => {
    const { dir, dockerfile } = context.repo
    const file = posix.join(dir, dockerfile!)
    return (await needsWholeRepository(folder, dir, file))
      ? buildIn(context, docker, { cwd: folder, file })
      : buildIn(context, docker, { cwd: join(folder, dir), file: dockerfile! })
  })

/** What a Dockerfile copies out of the folder that it is built from. Patterns and addresses don't count, nor do files of other images. */
const COPIED = /^[ \t]*(?:COPY|ADD)[ \t]+(?!.*--from=)(?:--\S+[ \t]+)*([\w./@ \t-]+)$/gim

/**
 * Packages that share a lockfile are often built from the whole repository, and not from their own folder. Their Dockerfile copies files that
 * are only at the root.
 */
async function needsWholeRepository(folder: string, dir: string, file: string): Promise<boolean> {
  if (!dir) return false
  const text = ((await readInside(folder, file)) ?? '').replace(/\\\r?\n/g, ' ')
  const copiedPaths = [...text.matchAll(COPIED)].flatMap(([, paths]) =>
    paths!.trim().split(/\s+/).slice(0, -1),
  )
  return copiedPaths.some(path => !existsSync(join(folder, dir, path)) && existsSync(join(folder, path)))
}

async function buildIn(
  context: CheckContext,
  docker: Docker,
  { cwd, file }: { cwd: string; file: string },
): Promise<Pick<CheckOutcome, 'hasLooked' | 'status' | 'summary' | 'findings'> | null> {
  const { timeoutMs, log } = context
  const build = (args: string[], buildKit: '0' | '1') =>
    docker(args, { echo: true, timeoutMs, cwd, env: { DOCKER_BUILDKIT: buildKit } })
  let result = await build(buildArgs(context, file), '1')
  if (result.stderr.includes('buildx component is missing')) {
    log('This Docker has no buildx: building with the classic builder.', 'warn')
    // The classic builder doesn't know "--progress". Without "--force-rm", it would leave the container of a step that fails.
    const classicArgs = buildArgs(context, file).map(arg => (arg === '--progress=plain' ? '--force-rm' : arg))
    result = await build(classicArgs, '0')
  }
  return result.code === 0 ? null : failure(context, result)
}

function failure({ repo, timeoutMs }: CheckContext, { code, timedOut, stdout, stderr }: ChildRunResult) {
  const output = `${stdout}\n${stderr}`
  const setup = setupProblem(output)
  const line = failedLine(output)?.trim()
  const problem: Found =
    setup ??
    finding({
      severity: 'high',
      title: line ? `docker build failed: ${line}` : 'docker build failed',
      file: repo.dockerfile,
      rule: 'docker.build',
      snippet: tail(output, 14),
      fixHint: 'Fix the Dockerfile or the build step it runs; the log has the whole build.',
    })
  return {
    // Docker names the step that has failed, so the product is the reason.
    hasLooked: !setup && code !== null && line !== undefined,
    status: 'failed' as const,
    summary: timedOut ? `docker build didn’t finish in ${minutesText(timeoutMs)}` : 'docker build failed',
    findings: [problem],
  }
}

const AGAIN = 'then run Build & run again.'

/** What this computer may lack, by Docker's own messages. */
const SETUP_PROBLEMS: readonly [message: RegExp, title: string, hint: string][] = [
  [
    /\b(?:Get|Head|Post) "(?=https?:\/\/[^"]+\/(?:v2\/|token))[^"]+": |toomanyrequests/,
    'Docker couldn’t download the base image',
    `Check this computer’s network and Docker’s sign-in, ${AGAIN}`,
  ],
  [
    /requires BuildKit/,
    'The Dockerfile needs Docker’s buildx, which isn’t installed',
    `Install buildx (docker-buildx-plugin, or docker-buildx), ${AGAIN}`,
  ],
  [/no space left on device/i, 'Docker has no space left', `Make room (${MAKES_ROOM}), ${AGAIN}`],
  [ENGINE_IS_OFF, 'Docker stopped answering', `Start Docker again, ${AGAIN}`],
]

/** What a step of the build has printed: "#7 0.901 npm error …". Docker repeats it below the failed step, without the number. */
const STEP_OUTPUT = /^(?:#\d+ )?\d+\.\d+ .*$/gm

function setupProblem(output: string): Found | null {
  // The product's own steps may print the same words about something else.
  const dockerOutput = output.replace(STEP_OUTPUT, '')
  const problem = SETUP_PROBLEMS.find(([message]) => message.test(dockerOutput))
  if (!problem) return null
  const [, title, hint] = problem
  return setupFinding('docker', title, hint)
}
