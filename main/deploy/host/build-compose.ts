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
import { buildFailure, buildHereInstead, buildsOnHost, shortHost } from './build-image'
import { BUILD_CAUSES, BUILD_TIMEOUT_MS, buildOnHost } from './build-on-host'
import { builtImages, composeModel } from './compose-model'
import { imageLabels, localDocker, sizeHere, sizeOnHost } from './images'
import { inCommit } from './in-commit'
import { onHost, uncancelable } from './on-host'

interface ComposeBuild {
  compose: ComposePlan
  /** A folder with the commit's files. */
  folder: string
  /** Files of variables that a service names and the commit lacks. They were made there, and are empty. */
  missingEnvFiles: string[]
  /** The image to make for each service that builds. */
  images: Record<string, string>
  /** The text of a second compose file, which changes the repository's own. */
  override: string
  /** The setup's variables, as the text of a file. */
  variables: string
  /** The repository's own file of variables, if it has one. */
  defaults: string | null
  /** The environment for a build on this computer. */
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
    // The plan names one image: that of the service which the address leads to, if it is built here, else another that is,
    // and last the one that the service takes from a registry.
    plan.image = images[compose.service] ?? names[0] ?? model.services[compose.service]?.image ?? plan.image
    await context.savePlan()

    const sources = services.map(([name, { build, image = '?' }]) => `${name} (${build ? 'built' : image})`)
    add(`${sources.join(', ')}.`)
    if (!names.length) {
      add('No service builds from the repository: the test host pulls every image.')
      return { skipped: true, detail: `nothing to build · ${compose.file}` }
    }

    const missingEnvFiles = await touchMissingEnvFiles(model, folder)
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
      missingEnvFiles,
      variables,
      override: JSON.stringify({ services: override, secrets }, null, 2),
      env: buildEnv(env, model),
      defaults: defaultEnvFile(folder, compose.file),
    }
    return buildsOnHost(context) ? buildComposeOnHost(context, build) : buildHere(context, build)
  })
}

async function buildComposeOnHost(context: StepContext, build: ComposeBuild): Promise<StepResult> {
  const { plan, project, add } = context
  const { compose, folder, images, override, variables, defaults } = build
  const names = Object.values(images)
  const short = shortHost(context)
  if ((await sizeOnHost(context, names)) !== null) {
    plan.builtOn = 'host'
    add(`${names.join(', ')} already built on ${plan.host}.`, 'ok')
    return { detail: `${plural(names.length, 'image')} · already built on ${short}`, used: true }
  }

  // These two lie beside the commit's folder: an image that takes in all of that folder would have the variables in it.
  const filesName = `"$HOME"/.plovin/${shellQuoted(`build-${plan.deploymentId}`)}`
  const overrideFile = `${filesName}.json`
  const variablesFile = `${filesName}.env`
  const args = [
    ...(defaults ? [`--env-file ${shellQuoted(defaults)}`] : []),
    `--env-file ${variablesFile}`,
    `-p ${shellQuoted(`plovin-build-${slugOf(project)}`)}`,
    `-f ${shellQuoted(compose.file)} -f ${overrideFile}`,
    `build ${Object.keys(images).map(shellQuoted).join(' ')}`,
  ].join(' ')

  // A build that succeeds removes the files itself.
  let areFilesGone = false
  try {
    const write = [
      'umask 077; mkdir -p "$HOME"/.plovin',
      `printf %s ${shellQuoted(override)} >${overrideFile}`,
      `printf %s ${shellQuoted(variables)} >${variablesFile}`,
    ]
    const writeResult = await onHost(context, 'sh -s', { echo: false, input: write.join(' && ') })
    // A host that can't even take the files is no reason to give up: this computer may be able to build.
    const built =
      writeResult.code === 0
        ? await buildOnHost(context, {
            folder,
            images: names,
            moreFiles: `${overrideFile} ${variablesFile}`,
            command: `DOCKER_BUILDKIT=1 docker compose --progress plain ${args}`,
            legacy: `DOCKER_BUILDKIT=0 COMPOSE_DOCKER_CLI_BUILD=0 docker compose ${args}`,
          })
        : { ok: false as const, fallback: true, error: tail(writeResult.stderr, 1) }
    areFilesGone = built.ok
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
    return await buildHereInstead(context, built.error, () => buildHere(context, build))
  } finally {
    if (!areFilesGone) {
      const remove = `rm -f ${overrideFile} ${variablesFile}`
      await onHost(uncancelable(context), remove, { echo: false }).catch(() => {})
    }
  }
}

async function buildHere(context: StepContext, build: ComposeBuild): Promise<StepResult> {
  const { plan, project, signal, add, activity } = context
  const { compose, folder, images, override, variables, defaults, env } = build
  const names = Object.values(images)
  plan.builtOn = 'local'
  const docker = await localDocker(context)
  const builtSize = await sizeHere(context, docker, names)
  if (builtSize !== null) {
    add(`${names.join(', ')} already built for ${plan.platform} (${sizeText(builtSize)}).`, 'ok')
    return { detail: `${plural(names.length, 'image')} · ${sizeText(builtSize)} · already built`, used: true }
  }

  for (const path of build.missingEnvFiles) {
    add(
      `${path} isn’t in the repository: built without it (on the host the Container variables stand in for it).`,
    )
  }
  const result = await inTemporaryFolder('compose', async temporaryFolder => {
    const variablesFile = join(temporaryFolder, 'variables.env')
    const overrideFile = join(temporaryFolder, 'plovin.override.json')
    await writeFile(variablesFile, variables, { mode: 0o600 })
    await writeFile(overrideFile, override, { mode: 0o600 })
    const args = [
      ...(defaults ? ['--env-file', defaults] : []),
      '--env-file',
      variablesFile,
      '-p',
      `plovin-build-${slugOf(project)}`,
      '-f',
      compose.file,
      '-f',
      overrideFile,
      'build',
      ...Object.keys(images),
    ]
    const attempt = (...progress: string[]) => {
      const composeArgs = ['compose', ...progress, ...args]
      add(`docker ${composeArgs.join(' ').replaceAll(temporaryFolder, '…')}`, 'cmd')
      activity(`Building ${Object.keys(images).join(', ')}…`)
      return run(docker, composeArgs, {
        cwd: folder,
        env: { ...env, DOCKER_BUILDKIT: '1', DOCKER_DEFAULT_PLATFORM: plan.platform },
        signal,
        timeoutMs: BUILD_TIMEOUT_MS,
        windowsHide: true,
        onShown: (_, line) => line.trim() && add(line, lineLevel(line)),
      })
    }
    // Older versions of Compose don't know the option.
    const first = await attempt('--progress', 'plain')
    return /unknown flag: --progress/.test(first.stderr) ? attempt() : first
  })
  throwIfCanceled(signal)
  if (result.code !== 0) throw buildFailure('docker compose build', result, plan.platform)

  const size = sizeText((await sizeHere(context, docker, names)) ?? 0)
  add(`Built ${names.join(', ')} (${size}).`, 'ok')
  return { detail: `${plural(names.length, 'image')} · ${size}`, used: true }
}
