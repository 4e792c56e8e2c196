// Builds images on the host itself, from a commit that is sent there: no image has to cross the network, and this
// computer needs no Docker.

import { dirname } from 'node:path/posix'
import type { SshHost } from '../../../common/connections'
import { HOST_ENGINE_IS_OFF } from '../../connectors/docker/engine'
import { hostLabel } from '../../connectors/ssh/host'
import { pipeTo } from '../../connectors/ssh/pipe'
import { ssh, sshFailed } from '../../connectors/ssh/run'
import { type ChildRunResult, shellQuoted, which } from '../../core/process'
import { within } from '../../core/time-limit'
import { noHost, throwIfCanceled } from '../steps/errors'
import type { StepContext } from '../steps/records'
import { lineLevel, sizeText, tail } from '../steps/text'

export const BUILD_TIMEOUT_MS = 30 * 60_000
export const TRANSFER_TIMEOUT_MS = 30 * 60_000

export const BUILD_CAUSES = [
  'A step in the Dockerfile fails (the log above has it).',
  'The build needs a variable or secret that isn’t set (environment setup → Variables).',
]

interface HostBuild {
  /** The folder on this computer that is sent, without git's own files. */
  folder: string
  /** One plain command without redirections, run in that folder on the host. */
  command: string
  /** The command for a host whose Docker lacks what `docker build` needs for BuildKit. */
  legacy?: string
  /** Names of the images that the build makes. */
  images: readonly string[]
  /**
   * Paths for the shell on the host, of files that are removed with the build, however it ends: also when this application is
   * killed.
   */
  moreFiles?: string
}

type HostBuilt =
  /** `bytes` is the size of all images together. */
  | { ok: true; bytes: number }
  /** `fallback`: the host is to blame and not the commit, so this computer may be able to build it. */
  | { ok: false; fallback: boolean; error: string }

/**
 * What the host says when it can't build. The output of a build's own steps doesn't count: each line of it begins with the step's
 * number ("#7"), or with a time where Docker repeats it.
 */
const HOST_PROBLEM = new RegExp(
  `^(?!#\\d|\\d+\\.\\d+ ).*(?:${[
    'docker: (?:command )?not found',
    'docker-compose: not found',
    HOST_ENGINE_IS_OFF.source,
    'permission denied.*docker\\.sock',
    'unknown flag: --progress',
    'is not a docker command',
    'unknown command: docker compose',
    'buildx component is missing',
    'legacy builder is deprecated and (?:has been )?removed',
  ].join('|')})|No space left on device`,
  'im',
)

/** The last line of the output. When the disk is full, that one only says that something went wrong before it. */
const reasonIn = (output: string): string =>
  output.split('\n').findLast(line => /no space left/i.test(line)) ?? tail(output, 1)

/** The script prints this line when it uses the command for an older Docker. */
const LEGACY = '#legacy'
/** The script prints the size of each image behind this. */
const SIZE = '#size '

export async function buildOnHost(context: StepContext, build: HostBuild): Promise<HostBuilt> {
  const { host, env, signal, add, activity, plan } = context
  if (!host) throw noHost()
  const label = hostLabel(host)
  // The folder is named after the deployment and not after the version, which a colleague may be building too. And each try has a
  // folder of its own, since one that was stopped takes a moment to clear up there.
  const folder = `.plovin/build/${plan.deploymentId}/${Date.now().toString(36)}`
  const problem = await send(context, host, build.folder, folder)
  if (problem) return { ok: false, fallback: true, error: problem }

  activity(`Building on ${label}…`)
  add(`ssh ${label} ${build.command}`, 'cmd')
  let bytes = 0
  const result = await ssh(host, buildScript(folder, build), env, {
    signal,
    timeoutMs: BUILD_TIMEOUT_MS,
    // Stays open for as long as somebody waits for the build.
    onStdin: () => {},
    onShown: (_, line) => {
      if (line.startsWith(SIZE)) {
        bytes += Number(line.slice(SIZE.length)) || 0
      } else if (line === LEGACY) {
        add(`${label} has no buildx: building with the classic builder.`, 'warn')
        add(`ssh ${label} ${build.legacy}`, 'cmd')
      } else if (line.trim()) {
        add(line, lineLevel(line))
      }
    },
  })
  throwIfCanceled(signal)
  return result.code === 0 ? { ok: true, bytes } : { ok: false, ...whyNot(result) }
}

/** Sends the files to the folder `target` on the host. Answers what went wrong, or null. */
async function send(
  { env, signal, add, activity }: StepContext,
  host: SshHost,
  folder: string,
  target: string,
): Promise<string | null> {
  const label = hostLabel(host)
  const tar = await which('tar', env)
  if (!tar) return 'Couldn’t pack the commit: tar is missing'
  activity(`Sending the commit to ${label}…`)
  add(`tar -cz . | ssh ${label} tar -xz -C ~/${target}`, 'cmd')

  const place = `"$HOME"/${shellQuoted(target)}`
  const earlierTries = `"$HOME"/${shellQuoted(dirname(target))}`
  const transfer = await pipeTo(
    host,
    { program: tar, args: ['-cf', '-', '--exclude=.git', '-C', folder, '.'] },
    `rm -rf ${earlierTries} && mkdir -p ${place} && tar -xzf - -C ${place}`,
    // Without this variable, the tar of macOS adds files of its own.
    { ...env, COPYFILE_DISABLE: '1' },
    {
      signal: within(TRANSFER_TIMEOUT_MS, signal),
      onProgress: bytes => activity(`Sending the commit to ${label}… ${sizeText(bytes)}`),
    },
  )
  throwIfCanceled(signal)
  if (transfer.ok) return null
  const why = reasonIn(transfer.stderr) || 'no answer'
  return transfer.sshFailed ? `ssh failed: ${why}` : `Couldn’t unpack the commit on ${label}: ${why}`
}

/**
 * Ending ssh doesn't end what it has started there. So the build ends with its own input, which closes when nobody waits
 * for it anymore, and takes its folder along.
 */
function buildScript(folder: string, { command, legacy, images, moreFiles = '' }: HostBuild): string {
  const place = `"$HOME"/${shellQuoted(folder)}`
  const start = `${command} </dev/null & build=$!`
  const startByAge = `if DOCKER_BUILDKIT=1 docker build --help 2>&1 | grep -q 'buildx component is missing'; then
  echo '${LEGACY}'
  ${legacy} </dev/null & build=$!
else
  ${start}
fi`
  return `
cd ${place} || exit 1
exec 3<&0
${legacy ? startByAge : start}
{ cat <&3; kill $build; } >/dev/null 2>&1 & watch=$!
# What the shell says of an ended build has no reader by then, and must not end the shell.
trap '' PIPE
wait $build; result=$?
kill $watch
cd; rm -rf ${place} ${moreFiles}; rmdir "$HOME"/${shellQuoted(dirname(folder))} 2>/dev/null
[ $result = 0 ] && docker image inspect --format '${SIZE}{{.Size}}' ${images.map(shellQuoted).join(' ')}
exit $result`
}

/** Why the build has failed, and whether the host is to blame for it. */
function whyNot(result: ChildRunResult): { fallback: boolean; error: string } {
  if (result.timedOut) return { fallback: false, error: 'the build didn’t finish in 30 minutes' }
  const output = `${result.stdout}\n${result.stderr}`
  const last = reasonIn(output)
  if (sshFailed(result) || HOST_PROBLEM.test(output)) {
    return { fallback: true, error: last || 'the host couldn’t build' }
  }
  return { fallback: false, error: (failedLine(output) ?? last).slice(0, 200) }
}

/** The last line that tells of a failure, without the number of its step. */
export const failedLine = (output: string): string | undefined =>
  tail(output, Number.POSITIVE_INFINITY)
    .split('\n')
    .findLast(line => /error|failed|non-zero code/i.test(line))
    ?.replace(/^#\d+\s+(?:[\d.]+\s+)?/, '')
