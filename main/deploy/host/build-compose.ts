// The first step of a product with a compose file: makes the images of the services that build from the repository.

import { writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { plural } from '../../../common/amounts'
import type { Env } from '../../core/platform'
import { run, shellQuoted } from '../../core/process'
import { inTemporaryFolder } from '../../core/temporary-folder'
import { buildEnv, buildSources } from '../compose/build-sources'
import { defaultEnvFile, touchMissingEnvFiles } from '../compose/repository-files'
import { composeEnvText } from '../compose/variables'
import { StepError, throwIfCanceled } from '../steps/errors'
import { imageName, slugOf } from '../steps/names'
import type { ComposePlan, StepContext, StepResult } from '../steps/records'
import { lineLevel, sizeText, tail } from '../steps/text'
import { buildFailure, buildsOnHost, insteadOfHost, shortHost } from './build-image'
import { BUILD_CAUSES, BUILD_TIMEOUT_MS, buildOnHost } from './build-on-host'
import { builtImages, composeModel } from './compose-model'
import { hereAlready, imageLabels, localDocker, onHostAlready } from './images'
import { inCommit } from './in-commit'
import { onHost, toItsEnd } from './on-host'

interface ComposeBuild {
  compose: ComposePlan
  /** The commit's files. */
  folder: string
  /** Files of variables that a service names and the commit lacks. */
  made: string[]
  /** By their services. */
  images: Record<string, string>
  /** What Compose is told beside the repository's own file. */
  override: string
  variables: string
  /** The repository's own file of variables, if it has one. */
  defaults: string | null
  /** For a build on this computer. */
  env: Env
}

export function buildCompose(context: StepContext, compose: ComposePlan): Promise<StepResult> {
  const { plan, project, setup, env, add } = context
  return inCommit(context, async folder => {
    const model = await composeModel(context, compose, folder)
    const images = builtImages(model, compose.service, imageName(project), plan.version)
    const names = Object.values(images)
    const services = Object.entries(model.services)
    compose.images = names
    compose.stack = services.map(([name]) => name).filter(name => name !== compose.service)
    plan.image = images[compose.service] ?? names[0] ?? model.services[compose.service]?.image ?? plan.image
    await context.savePlan()
    add(
      `${services.map(([name, { build, image = '?' }]) => `${name} (${build ? 'built' : image})`).join(', ')}.`,
    )
    if (!names.length) {
      add('No service builds from the repository: the test host pulls every image.')
      return { skipped: true, detail: `nothing to build · ${compose.file}` }
    }
    const made = await touchMissingEnvFiles(model, folder)
    const variables = composeEnvText(setup?.env ?? {})
    const { builds, secrets } = buildSources(model, folder, dirname(compose.file))
    const labels = { ...imageLabels(context), 'plovin.version': plan.version }
    const override = Object.fromEntries(
      Object.entries(images).map(([name, image]) => [name, { image, build: { ...builds[name], labels } }]),
    )
    const build: ComposeBuild = {
      compose,
      folder,
      images,
      made,
      variables,
      override: JSON.stringify({ services: override, secrets }, null, 2),
      env: buildEnv(env, model),
      defaults: defaultEnvFile(folder, compose.file),
    }
    return buildsOnHost(context) ? buildThere(context, build) : buildHere(context, build)
  })
}

async function buildThere(context: StepContext, build: ComposeBuild): Promise<StepResult> {
  const { plan, project, add } = context
  const { compose, folder, images, override, variables, defaults } = build
  const names = Object.values(images)
  const short = shortHost(context)
  if ((await onHostAlready(context, names)) !== null) {
    plan.builtOn = 'host'
    add(`${names.join(', ')} already built on ${plan.host}.`, 'ok')
    return { detail: `${plural(names.length, 'image')} · already built on ${short}`, used: true }
  }
  // Beside the commit: inside, an image that takes in the whole folder would have the variables in it.
  const beside = `"$HOME"/.plovin/${shellQuoted(`build-${plan.deploymentId}`)}`
  const args = [
    ...(defaults ? [`--env-file ${shellQuoted(defaults)}`] : []),
    `--env-file ${beside}.env`,
    `-p ${shellQuoted(`plovin-build-${slugOf(project)}`)}`,
    `-f ${shellQuoted(compose.file)} -f ${beside}.json`,
    `build ${Object.keys(images).map(shellQuoted).join(' ')}`,
  ].join(' ')
  let isTidy = false
  try {
    const write = [
      'umask 077; mkdir -p "$HOME"/.plovin',
      `printf %s ${shellQuoted(override)} >${beside}.json`,
      `printf %s ${shellQuoted(variables)} >${beside}.env`,
    ]
    const written = await onHost(context, 'sh -s', { echo: false, input: write.join(' && ') })
    const built =
      written.code === 0
        ? await buildOnHost(context, {
            folder,
            images: names,
            beside: `${beside}.json ${beside}.env`,
            command: `DOCKER_BUILDKIT=1 docker compose --progress plain ${args}`,
            legacy: `DOCKER_BUILDKIT=0 COMPOSE_DOCKER_CLI_BUILD=0 docker compose ${args}`,
          })
        : { ok: false as const, fallback: true, error: tail(written.stderr, 1) }
    isTidy = built.ok
    if (built.ok) {
      plan.builtOn = 'host'
      await context.savePlan()
      const size = sizeText(built.bytes)
      add(`Built ${names.join(', ')} on ${plan.host} (${size}).`, 'ok')
      return { detail: `${plural(names.length, 'image')} · built on ${short} · ${size}`, used: true }
    }
    if (!built.fallback) {
      throw new StepError(`docker compose build failed on ${plan.host}: ${built.error}`, BUILD_CAUSES)
    }
    return await insteadOfHost(context, built.error, () => buildHere(context, build))
  } finally {
    // Also when the build was stopped.
    if (!isTidy) {
      await onHost(toItsEnd(context), `rm -f ${beside}.json ${beside}.env`, { echo: false }).catch(() => {})
    }
  }
}

async function buildHere(context: StepContext, build: ComposeBuild): Promise<StepResult> {
  const { plan, project, signal, add, activity } = context
  const { compose, folder, images, override, variables, defaults, env } = build
  const names = Object.values(images)
  plan.builtOn = 'local'
  const docker = await localDocker(context)
  const there = await hereAlready(context, docker, names)
  if (there !== null) {
    add(`${names.join(', ')} already built for ${plan.platform} (${sizeText(there)}).`, 'ok')
    return { detail: `${plural(names.length, 'image')} · ${sizeText(there)} · already built`, used: true }
  }
  for (const path of build.made) {
    add(
      `${path} isn’t in the repository: built without it (on the host the Container variables stand in for it).`,
    )
  }
  const result = await inTemporaryFolder('compose', async beside => {
    const file = async (name: string, text: string) => {
      await writeFile(join(beside, name), text, { mode: 0o600 })
      return join(beside, name)
    }
    const args = [
      ...(defaults ? ['--env-file', defaults] : []),
      '--env-file',
      await file('variables.env', variables),
      '-p',
      `plovin-build-${slugOf(project)}`,
      '-f',
      compose.file,
      '-f',
      await file('plovin.override.json', override),
      'build',
      ...Object.keys(images),
    ]
    const attempt = (...progress: string[]) => {
      const all = ['compose', ...progress, ...args]
      add(`docker ${all.join(' ').replaceAll(beside, '…')}`, 'cmd')
      activity(`Building ${Object.keys(images).join(', ')}…`)
      return run(docker, all, {
        cwd: folder,
        env: { ...env, DOCKER_BUILDKIT: '1', DOCKER_DEFAULT_PLATFORM: plan.platform },
        signal,
        timeoutMs: BUILD_TIMEOUT_MS,
        windowsHide: true,
        onShown: (_, line) => line.trim() && add(line, lineLevel(line)),
      })
    }
    const first = await attempt('--progress', 'plain')
    return /unknown flag: --progress/.test(first.stderr) ? attempt() : first
  })
  throwIfCanceled(signal)
  if (result.code !== 0) throw buildFailure('docker compose build', result, plan.platform)
  const size = sizeText((await hereAlready(context, docker, names)) ?? 0)
  add(`Built ${names.join(', ')} (${size}).`, 'ok')
  return { detail: `${plural(names.length, 'image')} · ${size}`, used: true }
}
