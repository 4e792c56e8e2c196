// The project's place on the user's SonarQube. A new one is private: by default it would show the source to everybody.

import type { ScannerAccess } from '../../../../connectors'
import type { CheckContext } from '../../definition'
import { askSonar, SonarRequestError } from './client'

export interface SonarProject {
  key: string
  /** SonarQube Cloud has them. */
  organization: string | null
}

/** "acme/shop" is "acme_shop" */
export function projectKeyOf({ repository, repo }: Pick<CheckContext, 'repository' | 'repo'>): string {
  const name = (repository || repo.name).replace(/^[a-z][a-z\d+.-]*:\/\/[^/]*\//i, '').replace(/\.git$/, '')
  return name.replace(/[^\p{L}\d_.:-]+/gu, '_').replace(/^_+|_+$/g, '') || repo.name
}

export function projectOf(context: CheckContext, access: ScannerAccess): SonarProject {
  const properties = context.repo.sonarProperties ?? {}
  return {
    key: properties['sonar.projectKey'] || projectKeyOf(context),
    organization:
      access.platform === 'server' ? null : properties['sonar.organization'] || access.organization,
  }
}

export interface Refusal {
  /** Behind the setup rule. */
  what: string
  title: string
  hint: string
}

/** Null: there is a place that nobody sees who may not. */
export async function ensureProject(
  context: CheckContext,
  access: ScannerAccess,
  { key, organization }: SonarProject,
): Promise<Refusal | null> {
  const { repo, project, signal, log } = context
  const name = repo.sonarProperties?.['sonar.projectName'] || project.name
  try {
    const wanted = { project: key, name, organization, visibility: 'private' }
    await askSonar(access, 'POST', '/api/projects/create', wanted, signal)
    log(`Created the project ${key}`, 'ok')
    return null
  } catch (error) {
    const { message } = error as Error
    if (!(error instanceof SonarRequestError)) return silent(message)
    if (error.status === 401) {
      return {
        what: 'sonarqube.token',
        title: 'SonarQube refused the token',
        hint: 'The token was revoked or expired. Rotate it in Integrations → SonarQube, then run the check again.',
      }
    }
    if (error.status === 400 && /exist/i.test(message)) {
      log(`Project ${key} already exists`)
      return null
    }
    // Who may scan a project may not always make one.
    const there = await askSonar(access, 'GET', '/api/components/show', { component: key }, signal).then(
      () => true,
      () => false,
    )
    if (there) {
      log(`Couldn’t create the project (${message}), but it is there.`, 'warn')
      return null
    }
    return {
      what: 'sonarqube.project',
      title: 'SonarQube has no private project for this code',
      hint: `It refused to create one: ${message}. Create a private project with the key ${key} there, then run the check again. Without it, a scan could show the source to everybody.`,
    }
  }
}

const silent = (why: string): Refusal => ({
  what: 'sonarqube.server',
  title: 'SonarQube doesn’t answer',
  hint: `${why} Run the check again once it does.`,
})
