import type { ServiceDefinition } from './model'

/** Labels that tell the application and Compose which project something belongs to. */
const OF_PROJECT = /^(?:plovin|com\.docker\.compose)\./

/** The labels that a compose file gives a service or a volume, without those that would make it another project's. */
export function labelsOf({ labels = {} }: Pick<ServiceDefinition, 'labels'>): Record<string, string> {
  const pairs = Array.isArray(labels) ? labels.map(labelIn) : Object.entries(labels)
  return Object.fromEntries(pairs.filter(([name]) => !OF_PROJECT.test(name)))
}

/** "name=value"; the value may have "=" in it, too. */
function labelIn(text: string): [name: string, value: string] {
  const [name = '', ...value] = text.split('=')
  return [name, value.join('=')]
}
