// Which of the setup's variables an application on Vercel can use.

import type { DeploySetup } from '../../../common/deploy-setup'

/**
 * Leaves out variables that lead to places which exist only on a Docker host. But only those that the application has worked out
 * itself (`derived`): what the user has typed is theirs to decide. `services` are the names in the compose file.
 */
export function variablesFor(
  { env, derived = [] }: Pick<DeploySetup, 'env' | 'derived'>,
  services: readonly string[],
): { sent: Record<string, string>; leftOut: string[] } {
  const leftOut = derived.filter(name => name in env && isLocal(env[name] ?? '', services))
  const sent = Object.entries(env).filter(([name]) => !leftOut.includes(name))
  return { sent: Object.fromEntries(sent), leftOut }
}

function isLocal(value: string, services: readonly string[]): boolean {
  if (/\b(?:localhost|127\.0\.0\.1|0\.0\.0\.0|host\.docker\.internal)\b/i.test(value)) return true
  const names = services.map(name => name.replace(/[^\w-]/g, '\\$&')).join('|')
  return Boolean(names) && new RegExp(`(?:^|[/@:=])(?:${names})(?:[:/]|$)`).test(value)
}
