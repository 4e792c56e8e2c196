// Knows the OAuth app through which the user signs in to GitHub. Users register their own, and give its client ID in the
// environment or in the settings.

import { config } from '../../core/config'
import { fail, ok, type Result } from '../../core/result'
import { settingsFile } from '../../core/settings-file'
import { GITHUB_HOST } from '../checkout-types'

export interface GitHubApp {
  clientId: string | null
  /** The environment names the app, so it can't be changed in the settings. */
  fixed: boolean
  /** GitHub's page for registering a new app. */
  registerUrl: string
}

const CLIENT_ID = /^[\w.-]{10,80}$/
const file = settingsFile<{ clientId: string }>('github-app.json')

export function githubClientId(): string | null {
  const { clientId } = file.read()
  return config().githubClientId ?? (typeof clientId === 'string' && clientId ? clientId : null)
}

export const githubApp = (): GitHubApp => ({
  clientId: githubClientId(),
  fixed: config().githubClientId !== null,
  registerUrl: `https://${GITHUB_HOST}/settings/applications/new`,
})

/** Saves the client ID, which is used from the next sign-in on. */
export function setGithubClientId(typed: string): Result<GitHubApp> {
  const clientId = typed.trim()
  if (!CLIENT_ID.test(clientId)) {
    return fail('validation_failed', 'This isn’t a client ID. It has about 20 letters and digits.')
  }
  file.change({ clientId })
  return ok(githubApp())
}
