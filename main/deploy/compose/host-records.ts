// What a compose file becomes on a host: one document for the service that the address leads to, and one for all others.

import type { DeploySetup } from '../../../common/deploy-setup'
import type { FileDefinition, ServiceDefinition, VolumeDefinition } from './model'

/** Where the application keeps a stack's files on the host. */
export interface HostPaths {
  /** The folder for data that stays when another version is deployed. */
  shared: string
  /** The folder of this version alone. */
  version: string
  /** The file with the setup's variables. */
  vars: string
  /** The folder with what the other services run with. */
  stack: string
}

export const hostPaths = (home: string, project: string, container: string, version: string): HostPaths => ({
  stack: `${home}/.plovin/${project}/stack`,
  shared: `${home}/.plovin/${project}/shared`,
  version: `${home}/.plovin/${project}/versions/${version}`,
  vars: `${home}/.plovin/${container}.env`,
})

/** The routed service is the one that the address leads to. */
export interface HostTarget {
  /** The name of the routed service. */
  service: string
  /** The Compose project of the other services. */
  project: string
  network: string
  /** The image that was built for each service that builds, by the service's name. */
  images: Readonly<Record<string, string>>
  /** The name of the routed service's container. */
  container: string
  hostPort: number
  containerPort: number
  /** Labels of the routed service's container. */
  labels: Record<string, string>
  /** Labels of the other services, and of the volumes. */
  stackLabels: Record<string, string>
  paths: HostPaths
  setup: Partial<DeploySetup> | null
  /** Folders that the Dockerfile of the routed service declares with VOLUME. */
  declared: readonly string[]
}

/** A compose file as it is written on the host. */
export interface ComposeDocument {
  services: Record<string, ServiceDefinition>
  networks: Record<string, { name: string; external: true }>
  volumes?: Record<string, VolumeDefinition>
  secrets?: Record<string, FileDefinition>
  configs?: Record<string, FileDefinition>
}

export interface HostCompose {
  /** The other services; null when there are none. */
  stack: ComposeDocument | null
  /** The routed service. */
  web: ComposeDocument
  /** The files of the repository to send, by the folder on the host that gets them. An empty path is the whole repository. */
  uploads: Map<string, Set<string>>
  /** Volumes of the routed service. They have to be there before it starts. */
  volumes: VolumeDefinition[]
  /** The services that the routed one waits for, and what it waits for: "service_healthy" */
  waits: { service: string; condition: string }[]
  /** The files of the repository that each of the other services reads. An empty path is the whole repository. */
  reads: Map<string, Set<string>>
  /** Sentences for the log: what the host does otherwise than the compose file says. */
  notes: string[]
}
