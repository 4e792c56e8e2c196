// The first step: makes the image of the commit, on the host or on this computer.

import { stat } from 'node:fs/promises'
import { arch } from 'node:os'
import { join } from 'node:path'
import { stageCalled } from '../../../common/stage-kinds'
import { capitalized } from '../../../common/texts'
import { OS } from '../../core/platform'
import { type ChildRunResult, run, shellQuoted } from '../../core/process'
import { StepError, throwIfCanceled } from '../steps/errors'
import type { StepContext, StepResult } from '../steps/records'
import { lineLevel, sizeText, tail } from '../steps/text'
import { BUILD_CAUSES, BUILD_TIMEOUT_MS, buildOnHost, failedLine } from './build-on-host'
import { imageLabels, localDocker, sizeHere, sizeOnHost } from './images'
import { inCommit } from './in-commit'
import { dockerProblem } from './transfer-image'

/** Whether the images are built on the host. They are, unless the setup says otherwise. */
export const buildsOnHost = ({ setup, host }: Pick<StepContext, 'setup' | 'host'>): boolean =>
  setup?.buildOn !== 'local' && host !== null

/** The host's name for short messages, without what follows it in brackets. */
export const shortHost = ({ plan }: Pick<StepContext, 'plan'>): string => plan.host.split(' ', 1)[0] ?? ''

export async function buildImage(context: StepContext): Promise<StepResult> {
  const { plan, add } = context
  if (!buildsOnHost(context)) return buildHere(context)

  const short = shortHost(context)
  const size = await sizeOnHost(context, [plan.image])
  if (size !== null) {
    plan.builtOn = 'host'
    add(`${plan.image} is already built on ${plan.host}.`, 'ok')
    // `used`, here and below: Docker has answered, which counts as a sign that the tool works.
    return { detail: `${plan.image} · already built on ${short}`, used: true }
  }
  if (!plan.sha) throw unknownCommit(plan)

  const labels = labelArgs(context).map(shellQuoted).join(' ')
  const names = `-t ${shellQuoted(plan.image)} -f ${shellQuoted(plan.dockerfile)} .`
  const built = await inCommit(context, async folder => {
    await mustHaveDockerfile(context, folder)
    return buildOnHost(context, {
      folder,
      images: [plan.image],
      command: `DOCKER_BUILDKIT=1 docker build --progress=plain --platform ${shellQuoted(plan.platform)} ${labels} ${names}`,
      legacy: `DOCKER_BUILDKIT=0 docker build ${labels} ${names}`,
    })
  })
  if (built.ok) {
    plan.builtOn = 'host'
    await context.savePlan()
    add(`Built ${plan.image} on ${plan.host} (${sizeText(built.bytes)}).`, 'ok')
    return { detail: `${plan.image} · built on ${short} · ${sizeText(built.bytes)}`, used: true }
  }
  // Without a fallback, the commit is to blame and not the host: this computer couldn't build it either.
  if (!built.fallback) {
    throw new StepError(`docker build failed on ${plan.host}: ${built.error}`, BUILD_CAUSES)
  }
  return buildHereInstead(context, built.error, () => buildHere(context))
}

/**
 * Builds on this computer, since the host can't. When there is no Docker here either, the user is told `why` the host couldn't:
 * that is what has to be mended.
 */
export async function buildHereInstead<T>(
  context: Pick<StepContext, 'add' | 'plan' | 'host'>,
  why: string,
  build: () => Promise<T>,
): Promise<T> {
  const { add, plan } = context
  add(`Building on ${OS.thisDevice} instead: ${why}`, 'warn')
  try {
    return await build()
  } catch (error) {
    if (!(error instanceof StepError) || error.failure.toolId !== 'docker') throw error
    // A Docker on this computer would only be a way round: the host's disk has to be cleared anyway.
    if (/no space left/i.test(why)) throw dockerProblem(why, context) ?? error
    throw new StepError(
      error.message,
      [`${plan.host} couldn’t build it: ${why}`, ...error.causes],
      error.failure,
    )
  }
}

async function buildHere(context: StepContext): Promise<StepResult> {
  const { plan, env, signal, add, activity } = context
  const { image } = plan
  plan.builtOn = 'local'

  const docker = await localDocker(context)
  const builtSize = await sizeHere(context, docker, [image])
  if (builtSize !== null) {
    add(`${image} is already built for ${plan.platform} (${sizeText(builtSize)}).`, 'ok')
    return { detail: `${image} · ${sizeText(builtSize)} · already built`, used: true }
  }
  if (!plan.sha) throw unknownCommit(plan)

  const result = await inCommit(context, async folder => {
    await mustHaveDockerfile(context, folder)
    const args = [
      'build',
      '--platform',
      plan.platform,
      '--progress=plain',
      ...labelArgs(context),
      '-t',
      image,
      '-f',
      plan.dockerfile,
      '.',
    ]
    add(`docker ${args.join(' ')}`, 'cmd')
    activity(`Building ${image}…`)
    return run(docker, args, {
      cwd: folder,
      env: { ...env, DOCKER_BUILDKIT: '1' },
      signal,
      timeoutMs: BUILD_TIMEOUT_MS,
      windowsHide: true,
      onShown: (_, line) => line.trim() && add(line, lineLevel(line)),
    })
  })
  throwIfCanceled(signal)
  if (result.code !== 0) throw buildFailure('docker build', result, plan.platform)

  const size = sizeText((await sizeHere(context, docker, [image])) ?? 0)
  add(`Built ${image} (${size}).`, 'ok')
  return { detail: `${image} · ${size}`, used: true }
}

const unknownCommit = ({ version }: StepContext['plan']) =>
  new StepError(`The image of ${version} isn’t on ${OS.thisDevice} and Plovin doesn’t know its commit.`, [
    `It was deployed from another ${OS.device}: roll back from there, or deploy a new version.`,
  ])

const labelArgs = (context: StepContext): string[] =>
  Object.entries(imageLabels(context)).flatMap(([name, value]) => ['--label', `${name}=${value}`])

async function mustHaveDockerfile({ plan, project }: StepContext, folder: string): Promise<void> {
  const stats = await stat(join(folder, plan.dockerfile)).catch(() => null)
  if (stats?.isFile()) return
  throw new StepError(`There’s no ${plan.dockerfile} in ${plan.version}.`, [
    `${capitalized(stageCalled(project.stages, 'testing'))}’s “Build & run” check can have the coding agent add one.`,
    'Set the Dockerfile path in the environment setup if it lives elsewhere.',
  ])
}

/** Why a build on this computer has failed. */
export function buildFailure(command: string, result: ChildRunResult, platform: string): StepError {
  const processor = arch() === 'arm64' ? 'arm64' : 'amd64'
  const line = failedLine(tail(`${result.stdout}\n${result.stderr}`, 40))?.slice(0, 160)
  const causes = [...BUILD_CAUSES]
  if (!platform.endsWith(processor)) {
    causes.push(
      `Building for ${platform} on this ${processor} ${OS.device} runs under emulation: a native dependency may not support it.`,
    )
  }
  if (result.timedOut) return new StepError(`${command} didn’t finish in 30 minutes.`, causes)
  return new StepError(line ? `${command} failed: ${line}` : `${command} failed`, causes)
}
