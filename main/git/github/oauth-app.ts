// The OAuth app that users sign in to GitHub through. It is their own: named when the application starts, or typed in the
// window and kept on this computer.

import { config } from '../../core/config'
import { fail, ok, type Result } from '../../core/result'
import { settingsFile } from '../../core/settings-file'
import { GITHUB_HOST } from '../checkout-types'

export interface GitHubApp {
  clientId: string | null
  /** The app was named at the start, which holds over what is typed. */
  fixed: boolean
  /** Where a new one is made. */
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

/** Counts from the next sign-in on. */
export function setGithubClientId(typed: string): Result<GitHubApp> {
  const clientId = typed.trim()
  if (!CLIENT_ID.test(clientId)) {
    return fail('validation_failed', 'This isn’t a client ID. It has about 20 letters and digits.')
  }
  file.change({ clientId })
  return ok(githubApp())
}
