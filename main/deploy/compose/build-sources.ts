// What the images of a compose file are built from. It has to lie in the repository, whatever the variables say that its
// paths are made of: everything else would end up in an image.

import { join, relative, resolve, sep } from 'node:path'
import type { Env } from '../../core/platform'
import { StepError } from '../steps/errors'
import type { BuildDefinition, ComposeModel, FileDefinition } from './model'
import { realPathInside } from './repository-files'

/** What Compose reads as an address, or as the name of another service or build stage. */
const NO_LOCAL_PATH = /^(?:[\w+-]+:\/\/|git@|github\.com\/|service:|target:)/

interface BuildSources {
  /** By the service that is built. They replace what the compose file says, and name every path from its folder. */
  builds: Record<string, BuildDefinition>
  secrets: Record<string, FileDefinition>
}

/**
 * Throws when something isn't in the repository. `model` has the values of the variables in it; `base` is the folder of the
 * compose file in the repository.
 */
export function buildSources(
  { services, secrets = {} }: ComposeModel,
  repo: string,
  base: string,
): BuildSources {
  const sources: BuildSources = { builds: {}, secrets: {} }
  for (const [name, { build }] of Object.entries(services)) {
    if (!build) continue

    const fromBase = (path: string): string => {
      if (NO_LOCAL_PATH.test(path)) return path
      const inside = realPathInside(repo, path)
      if (inside === null) {
        throw new StepError(`${name} builds from ${path}, which isn’t in the repository.`, [
          'Only what is committed can be built: point the compose file to a place inside the repository.',
        ])
      }
      return relative(join(repo, base), join(repo, inside)).replaceAll(sep, '/') || '.'
    }

    const { context = repo, dockerfile, additional_contexts = {}, secrets: usedSecrets = [] } = build
    const folder = fromBase(context)
    if (dockerfile && !NO_LOCAL_PATH.test(context)) fromBase(resolve(context, dockerfile))
    const moreContexts = pairsOf(additional_contexts).map(([key, path]) => [key, fromBase(path)])
    sources.builds[name] = {
      context: folder,
      ...(dockerfile && { dockerfile }),
      ...(moreContexts.length && { additional_contexts: Object.fromEntries(moreContexts) }),
    }

    for (const entry of usedSecrets) {
      const key = typeof entry === 'string' ? entry : entry.source
      const file = secrets[key]?.file
      if (file) sources.secrets[key] = { file: fromBase(file) }
    }
  }
  return sources
}

/** A compose file may write such a list as "key=value", too. */
function pairsOf(entries: string[] | Record<string, string>): [key: string, value: string][] {
  if (!Array.isArray(entries)) return Object.entries(entries)
  return entries.map(entry => {
    const equals = entry.indexOf('=')
    return [entry.slice(0, equals), entry.slice(equals + 1)]
  })
}

/** Names of the variables that Docker, its login helpers and the way to its engine need. */
const DOCKER_VARIABLE =
  /^(?:PATH|HOME|USER|LOGNAME|LANG|TMPDIR|TEMP|TMP|DISPLAY|SSH_AUTH_SOCK|AWS_PROFILE|AWS_REGION|CLOUDSDK_CONFIG|PASSWORD_STORE_DIR|GNUPGHOME|SYSTEMROOT|USERPROFILE|PATHEXT|COMSPEC|WINDIR|(?:DOCKER|BUILDX|BUILDKIT|XDG|DBUS|PROGRAM|APPDATA|LOCALAPPDATA)\w*|\w+_PROXY)$/i

/**
 * The environment of a build on this computer. The repository decides which variables a build reads, so it gets none of the
 * user's but Docker's, and where it asks for ssh, not their keys.
 */
export function buildEnv(env: Env, { services }: ComposeModel): Env {
  const usesSsh = Object.values(services).some(({ build }) => build?.ssh)
  const isAllowed = (name: string) => DOCKER_VARIABLE.test(name) && (name !== 'SSH_AUTH_SOCK' || !usesSsh)
  return Object.fromEntries(Object.entries(env).filter(([name]) => isAllowed(name)))
}
