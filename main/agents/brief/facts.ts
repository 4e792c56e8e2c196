// What the agents' brief on the pipeline is written from.

import type { ComposeService, DeployRoute } from '../../../common/deployments'

export interface BriefFacts {
  /** Null without a testing stage. */
  testing: TestingFacts | null
  /** Null without a stage that deploys to the test environment. */
  deploy: DeployFacts | null
  /** Production is the product's container alone. */
  releasesContainer: boolean
  repo: RepoFacts
}

export interface TestingFacts {
  quick: boolean
  semgrep: boolean
  sonarqube: boolean
  playwright: boolean
}

export interface DeployFacts {
  route: DeployRoute
  /** The user has set the deployment up; else what follows is only suggested. */
  configured: boolean
  hostname: string | null
  https: boolean
  containerPort: number | null
  dockerfile: string
  compose: { file: string; service: string } | null
  smokePaths: readonly string[]
  /** Names only. */
  variables: readonly string[]
  /** Those that the application has filled in itself. */
  derived: readonly string[]
  /** "linux/amd64" */
  platform: string | null
  /** "deploy@test.example.com" */
  host: string | null
  buildOn: 'host' | 'local'
  /** Fixed ones. */
  ports: readonly { host: number; container: number }[]
  extraHosts: readonly string[]
}

/** The repository's own files for containers and settings. */
export interface RepoFacts {
  dockerfile: string | null
  /** The first port that the Dockerfile exposes. */
  exposed: number | null
  compose: { file: string; services: readonly ComposeService[] } | null
  envExample: { file: string; keys: readonly string[] } | null
  dockerignore: boolean
}

export const dockerfileOf = ({ deploy, repo }: Pick<BriefFacts, 'deploy' | 'repo'>): string =>
  deploy?.dockerfile ?? repo.dockerfile ?? 'Dockerfile'
