// Lists the code hosts that repositories can come from, and what signing in to the supported one needs.

import { GITHUB_HOST } from '../checkout-types'
import { githubClientId } from './oauth-app'

export type ProviderId = (typeof PROVIDERS)[number]['id']

export const PROVIDERS = [
  { id: 'github', label: 'GitHub', supported: true },
  { id: 'gitlab', label: 'GitLab', supported: false },
  { id: 'bitbucket', label: 'Bitbucket', supported: false },
] as const

export interface RemoteProvider {
  /** The id of the user's OAuth app. Null: they haven't given one yet. */
  readonly clientId: string | null
  readonly scope: string
}

export const REMOTE: { readonly [Id in ProviderId]?: RemoteProvider } = {
  github: {
    get clientId() {
      return githubClientId()
    },
    // "read:org" is for the list of organizations in the settings, "workflow" for pushing workflow files, and
    // "offline_access" for tokens that expire and can be renewed.
    scope: 'repo workflow read:user read:org offline_access',
  },
}

/** Where the user reviews on GitHub what this application may do. */
export function manageUrl(): string {
  const clientId = githubClientId()
  const page = clientId ? `connections/applications/${clientId}` : 'applications'
  return `https://${GITHUB_HOST}/settings/${page}`
}
