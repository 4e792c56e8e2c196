// What the agents' brief on the pipeline is written from.

import type { ComposeService, DeployRoute } from '../../../common/deployments'

export interface BriefFacts {
  /** Null without a testing stage. */
  testing: TestingFacts | null
  /** Null without a stage that deploys to the test environment. */
  deploy: DeployFacts | null
  /** Production runs the product's container alone, without the other services of a compose file. */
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
  /** Whether the user has set the deployment up. Otherwise the fields below are only suggestions. */
  configured: boolean
  hostname: string | null
  https: boolean
  containerPort: number | null
  dockerfile: string
  compose: { file: string; service: string } | null
  smokePaths: readonly string[]
  /** The names of the environment variables. Their values may be secret. */
  variables: readonly string[]
  /** Those of `variables` whose values the application has filled in itself. */
  derived: readonly string[]
  /** "linux/amd64" */
  platform: string | null
  /** "deploy@test.example.com" */
  host: string | null
  buildOn: 'host' | 'local'
  /** Ports of the host that the user has fixed for ports of the container. */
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
