// Production runs the application's own container. What stands beside it in the compose file is on the test environment alone.

import type { Stage10Memory } from '../memory'
import type { LocalCheck } from '../records'
import { setupForSteps } from '../setup/for-steps'

/** Null: no variable leads to one of them. */
export function servicesCheck(r: Stage10Memory): LocalCheck | null {
  const { config, testSetup, image } = r
  if (!config || !testSetup?.compose || !image?.services?.length) return null
  const known = new Set(config.extraHosts.map(entry => entry.split(':')[0]))
  const found = Object.entries(setupForSteps(r).env).flatMap(([name, value]) => {
    const service = image.services?.find(each => !known.has(each) && leadsTo(value, each))
    return service ? [{ name, service }] : []
  })
  if (!found.length) return null
  const names = found.map(({ name }) => name).join(', ')
  const services = [...new Set(found.map(({ service }) => `“${service}”`))].join(', ')
  const detail = `${names} ${found.length === 1 ? 'leads' : 'lead'} to ${services} of the compose file, which only the test environment runs: give production its own in the production setup (Variables).`
  return { passed: false, detail, toolId: null, asks: `services ${names} ${services}` }
}

/** "database", "postgres://ana:secret@database:5432/shop" */
const leadsTo = (value: string, service: string): boolean => {
  const hosts = value.replace(/:\/\/[^/@?]*@/, '://').match(/(?<=:\/\/|,)[\w.-]+/g)
  return value.trim() === service || hosts?.includes(service) === true
}
