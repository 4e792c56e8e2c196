// The ways onto a server, and the steps of each.

export const DEPLOY_ROUTES = ['docker', 'vercel', 'github_actions'] as const
export type DeployRoute = (typeof DEPLOY_ROUTES)[number]

/** In the order in which they are done. The type of a step's key is made of this table. */
const STEPS = {
  docker: ['build_image', 'push', 'start_container', 'configure_proxy', 'create_dns', 'smoke_test'],
  vercel: ['vercel_project', 'vercel_deploy', 'create_dns', 'vercel_domain', 'smoke_test'],
  github_actions: ['github_actions_workflow', 'github_actions_run', 'create_dns', 'smoke_test'],
} as const satisfies Record<DeployRoute, readonly string[]>
export type DeployStepKey = (typeof STEPS)[DeployRoute][number]
/** The same steps, for who has a route that is only known when the application runs. */
export const ROUTE_STEPS: Record<DeployRoute, readonly DeployStepKey[]> = STEPS

export const STEP_STATUSES = ['pending', 'running', 'succeeded', 'skipped', 'failed'] as const

/** The way that a stage takes onto its server, by the tools that were chosen for it. */
export const deployRouteOf = (tools: readonly string[]): DeployRoute =>
  (['github_actions', 'vercel'] as const).find(tool => tools.includes(tool)) ?? 'docker'

/** Whether production is the product's own container on the user's host, and nothing beside it. */
export const releasesContainer = (stages: readonly { kind: string; tools: readonly string[] }[]): boolean =>
  stages.some(({ kind, tools }) => kind === 'deploy_production' && deployRouteOf(tools) === 'docker')

/** So many ports of a product's container can be published on its host. */
export const MAX_PORTS = 10

/** So many names can lead a product's containers to addresses of the user's choice. */
export const MAX_EXTRA_HOSTS = 20

/** What is typed to release something. */
export const CONFIRM_WORD = 'DEPLOY'

/** What a product's compose file says of the containers that it is made of. */
export interface ComposeFacts {
  /** The file's path within the checkout: "compose.yaml" */
  file: string
  services: ComposeService[]
  /** The name of the service that people would probably open in their browser. Null: there are no services. */
  suggested: string | null
  /** Why the file couldn't be read, as a sentence for the user. Null: it could. */
  error: string | null
}

export interface ComposeService {
  name: string
  /** Null: the file names none, since the image is built. */
  image: string | null
  /** The image is built from the repository. */
  build: boolean
  /** The ports on which the service listens inside its container. */
  ports: number[]
}
