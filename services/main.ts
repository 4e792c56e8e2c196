// Runs the services alone, for a team.

import { startServices } from './index'
import { teamServer } from './settings'

try {
  const services = await startServices(teamServer(process.env))
  console.log('The Plovin Arbenza services are running. Start the application with these settings:\n')
  for (const [name, address] of Object.entries(services.addresses)) console.log(`  ${name}=${address}`)
  if (services.firstLink) {
    console.log(
      `\nNobody has an account yet. This link makes the first one, once, within a day:\n\n  ${services.firstLink}\n`,
    )
  }
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => void services.close())
} catch (error) {
  console.error(error instanceof Error ? error.message : error)
  process.exitCode = 1
}
