// Secrets that the application is started with and that no other program needs: agents and their tools would get them
// with the rest of the environment.

import type { Env } from '../platform'
import { remember } from './redact'

const NAMES = ['PLOVIN_MODELS_KEY']

const secretsOfEnv: Env = {}

/** Moves the secrets out of this process's environment, which every program that it starts inherits. */
export function takeOwnSecrets(): void {
  for (const name of NAMES) {
    const value = process.env[name]?.trim()
    if (value) {
      secretsOfEnv[name] = value
      // Hides it: wherever the value would turn up in the log or in a program's output, its name stands instead.
      remember(name, value)
    }
    delete process.env[name]
  }
}

export const ownSecrets = (): Readonly<Env> => secretsOfEnv

/** For the environment of the login shell, whose profile may set the same secrets. */
export const withoutOwnSecrets = (env: Env): Env =>
  Object.fromEntries(Object.entries(env).filter(([name]) => !NAMES.includes(name)))
