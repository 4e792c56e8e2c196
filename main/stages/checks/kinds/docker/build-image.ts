// Builds the product's image, and tells what the product does wrong from what this computer lacks.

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

export const imageTag = ({ commit, repo }: Pick<CheckContext, 'commit' | 'repo'>): string =>
  `plovin-ci/${ciSlug({ repo })}:${commit?.sha.slice(0, 7) ?? 'local'}`

export const buildArgs = (context: CheckContext, file = context.repo.dockerfile!): string[] => [
  'build',
  '--progress=plain',
  ...ciLabels(context),
  '-t',
  imageTag(context),
  '-f',
  file,
  '.',
]

/** From what a deployment builds from, too. Null: it is built. */
export const buildImage = (context: CheckContext, docker: Docker) =>
  context.asMerged(async folder => {
    const { dir, dockerfile } = context.repo
    const file = posix.join(dir, dockerfile!)
    return (await takesWhole(folder, dir, file))
      ? buildIn(context, docker, { cwd: folder, file })
      : buildIn(context, docker, { cwd: join(folder, dir), file: dockerfile! })
  })

/** What it takes from the folder that it is built in, without patterns and addresses. */
const COPIED = /^[ \t]*(?:COPY|ADD)[ \t]+(?!.*--from=)(?:--\S+[ \t]+)*([\w./@ \t-]+)$/gim

/** Where packages share a lockfile, their images are built from the whole repository: what they copy isn't in their own folder. */
async function takesWhole(folder: string, dir: string, file: string): Promise<boolean> {
  if (!dir) return false
  const text = ((await readInside(folder, file)) ?? '').replace(/\\\r?\n/g, ' ')
  const copied = [...text.matchAll(COPIED)].flatMap(([, paths]) => paths!.trim().split(/\s+/).slice(0, -1))
  return copied.some(path => !existsSync(join(folder, dir, path)) && existsSync(join(folder, path)))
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
    // The classic builder would leave the container of a step that fails.
    result = await build(
      buildArgs(context, file).map(arg => (arg === '--progress=plain' ? '--force-rm' : arg)),
      '0',
    )
  }
  return result.code === 0 ? null : failure(context, result)
}

function failure({ repo, timeoutMs }: CheckContext, { code, timedOut, stdout, stderr }: ChildRunResult) {
  const output = `${stdout}\n${stderr}`
  const setup = setupProblem(output)
  const line = failedLine(output)?.trim()
  const found: Found = setup ?? {
    ...finding({
      severity: 'high',
      title: line ? `docker build failed: ${line}` : 'docker build failed',
      file: repo.dockerfile,
      rule: 'docker.build',
      snippet: tail(output, 14),
      fixHint: 'Fix the Dockerfile or the build step it runs; the log has the whole build.',
    }),
  }
  return {
    // Docker itself has said what is wrong with the product.
    hasLooked: !setup && code !== null && line !== undefined,
    status: 'failed' as const,
    summary: timedOut ? `docker build didn’t finish in ${minutesText(timeoutMs)}` : 'docker build failed',
    findings: [found],
  }
}

const AGAIN = 'then run Build & run again.'

/** What Docker says itself. The product's own steps may say the same of something else. */
const SETUP: readonly [RegExp, string, string][] = [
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

/** "#7 0.901 npm error …", and the same again below the failed step. */
const STEP_OUTPUT = /^(?:#\d+ )?\d+\.\d+ .*$/gm

function setupProblem(output: string): Found | null {
  const said = output.replace(STEP_OUTPUT, '')
  const known = SETUP.find(([pattern]) => pattern.test(said))
  return known ? setupFinding('docker', known[1], known[2]) : null
}
