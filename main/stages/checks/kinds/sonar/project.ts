// Finds or creates the product's project on the user's SonarQube. New ones are made private, since by default everybody could read the
// source there.

import type { ScannerAccess } from '../../../../connectors'
import type { CheckContext } from '../../definition'
import { SonarRequestError, sonar } from './client'

export interface SonarProject {
  key: string
  /** Only SonarQube Cloud has organizations. */
  organization: string | null
}

/** The repository "acme/shop" has the key "acme_shop". */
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

/** Why SonarQube can't be used, for people. */
export interface Refusal {
  /** Ends the rule of the finding: "plovin.setup.sonarqube.token" */
  what: string
  title: string
  hint: string
}

/** Null: the project is there. */
export async function ensureProject(
  context: CheckContext,
  access: ScannerAccess,
  { key, organization }: SonarProject,
): Promise<Refusal | null> {
  const { repo, project, signal, log } = context
  const name = repo.sonarProperties?.['sonar.projectName'] || project.name
  try {
    const wanted = { project: key, name, organization, visibility: 'private' }
    await sonar(access, 'POST', '/api/projects/create', wanted, signal)
    log(`Created the project ${key}`, 'ok')
    return null
  } catch (error) {
    const { message } = error as Error
    if (!(error instanceof SonarRequestError)) return noAnswer(message)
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

    // An account may be allowed to scan a project, and not to create one.
    const isThere = await sonar(access, 'GET', '/api/components/show', { component: key }, signal).then(
      () => true,
      () => false,
    )
    if (isThere) {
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

const noAnswer = (why: string): Refusal => ({
  what: 'sonarqube.server',
  title: 'SonarQube doesn’t answer',
  hint: `${why} Run the check again once it does.`,
})
