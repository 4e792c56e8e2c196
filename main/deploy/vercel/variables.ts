// Which of the setup's variables an application on Vercel can use.

import type { DeploySetup } from '../../../common/deploy-setup'

/**
 * What Plovin has worked out itself for a Docker stack may lead to places that only exist there. What the user has typed
 * is theirs to decide.
 */
export function variablesFor(
  { env, derived = [] }: Pick<DeploySetup, 'env' | 'derived'>,
  services: readonly string[],
): { sent: Record<string, string>; left: string[] } {
  const left = derived.filter(name => name in env && isLocal(env[name] ?? '', services))
  const sent = Object.entries(env).filter(([name]) => !left.includes(name))
  return { sent: Object.fromEntries(sent), left }
}

function isLocal(value: string, services: readonly string[]): boolean {
  if (/\b(?:localhost|127\.0\.0\.1|0\.0\.0\.0|host\.docker\.internal)\b/i.test(value)) return true
  const names = services.map(name => name.replace(/[^\w-]/g, '\\$&')).join('|')
  return Boolean(names) && new RegExp(`(?:^|[/@:=])(?:${names})(?:[:/]|$)`).test(value)
}
