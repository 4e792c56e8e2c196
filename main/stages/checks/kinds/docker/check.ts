// Builds the product's image, and sees whether its container answers: the way in which it will be deployed.

import { CHECK_NAME } from '../../../build/findings/check-names'
import { type Found, finding, setupFinding } from '../../findings/finding'
import { MISSING_RULE } from '../../findings/rules'
import { configOf, emptyOutput } from '../../outcome'
import type { CheckContext, CheckDefinition, CheckOutcome, CheckStat } from '../../records'
import { commandLine } from '../../repository/commands'
import { buildArgs, buildImage, imageTag } from './build-image'
import { dockerIn, dockerReady, removeLeftBehind, withContainer } from './engine'
import { tryContainer } from './try-container'

export const build: CheckDefinition = {
  key: 'build',
  name: CHECK_NAME.build,
  toolId: 'docker',
  tool: ({ dockerfile, node }) => (dockerfile || !node?.scripts.build ? 'Docker' : `${node.pm} run build`),
  run: context => (context.repo.dockerfile ? dockerBuild(context) : withoutDockerfile(context)),
}

async function dockerBuild(context: CheckContext): Promise<CheckOutcome> {
  const { repo, progress } = context
  const state = await dockerReady(context)
  const { bin, version, error } = state
  const config = configOf(context, version ? `Docker ${version}` : 'Docker', {
    version,
    files: [repo.dockerfile!],
  })
  const common = { tool: 'Docker', output: emptyOutput(), config }
  if (error !== null) {
    const findings = [setupFinding('docker', error, `${state.remedy}, then run Build & run again.`)]
    return { ...common, looked: false, status: 'failed', summary: error, findings }
  }
  const docker = dockerIn(context, bin)
  await removeLeftBehind(context, docker)

  const image = imageTag(context)
  const buildCommand = commandLine(bin, buildArgs(context))
  config.settings = [{ label: 'Image', value: image }]
  config.command = buildCommand
  progress('building')
  const started = Date.now()
  const failure = await buildImage(context, docker)
  if (failure) return { ...common, ...failure }
  const stats: CheckStat[] = [
    { label: 'Image', value: image, tone: null },
    { label: 'Build time', value: `${Math.round((Date.now() - started) / 1000)} s`, tone: null },
  ]
  const { stdout } = await docker(['image', 'inspect', '--format', '{{.Size}}', image])
  const size = Number(stdout)
  if (size) stats.push({ label: 'Image size', value: `${Math.round(size / 1e6)} MB`, tone: null })

  return withContainer(context, bin, async (options, name) => {
    // Whoever has that name in a registry must not be started in its place.
    const runArgs = ['run', '-d', ...options, '-P', '--pull=never', image]
    config.command = `${buildCommand} && ${commandLine(bin, runArgs)}`
    const { stats: more = [], ...tried } = await tryContainer({ ...context, docker, name }, runArgs)
    return {
      ...common,
      ...tried,
      sub: tried.status === 'needs_review' ? '1 finding' : null,
      output: { ...emptyOutput(), stats: [...stats, ...more] },
    }
  })
}

const noDockerfile = (): Found =>
  finding({
    severity: 'medium',
    title: 'No Dockerfile',
    rule: `${MISSING_RULE}.dockerfile`,
    fixHint:
      'Stage 08 deploys a container image. Fix writes a Dockerfile for the app, or dismiss if it deploys another way.',
  })

async function withoutDockerfile(context: CheckContext): Promise<CheckOutcome> {
  return {
    looked: true,
    status: 'needs_review',
    summary: 'Nothing to build: no Dockerfile and no build script',
    sub: '1 finding',
    tool: 'Docker',
    findings: [noDockerfile()],
    output: emptyOutput(),
    config: configOf(context, 'Docker', {
      settings: [{ label: 'Looked for', value: 'Dockerfile, a "build" script' }],
    }),
  }
}
