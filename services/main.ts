// Runs the services alone, for a team: “npm run services”. With “backup <new folder>” it copies their data instead.

import { join } from 'node:path'
import { replaceFile } from '../common/node/replace-file'
import { trustSystem } from '../common/node/trust'
import { backUpServer } from './backup'
import { setCompareWorker, startServices } from './index'
import { teamServer } from './settings'

const [task, backupFolder] = process.argv.slice(2)

async function backUpNow(): Promise<void> {
  if (task !== 'backup' || !backupFolder) throw new Error('Use “npm run services -- backup <new folder>”.')
  console.log(await backUpServer(teamServer(process.env), backupFolder))
}

const leadsToThisComputer = (address: string) =>
  /^(localhost|127\..*|0\.0\.0\.0)$/.test(new URL(address).hostname)

async function serve(): Promise<void> {
  trustSystem()
  // Large documents are compared in a thread, whose program lies beside this one.
  setCompareWorker(import.meta.dirname)
  const server = teamServer(process.env)
  const services = await startServices(server)
  // Packages of the application that are built on this machine read this file, and lead to this server.
  replaceFile(join(server.folder, 'addresses.json'), JSON.stringify(services.addresses, null, 2), {
    mode: 0o600,
  })

  const start = `PLOVIN_SERVICES_ADDRESS=${services.addresses.PLOVIN_B2C_URL} npm start`
  console.log(`The Plovin Arbenza services are running. Start the application with “${start}”, which sets:\n`)
  for (const [name, address] of Object.entries(services.addresses)) console.log(`  ${name}=${address}`)
  if (leadsToThisComputer(services.addresses.PLOVIN_B2C_URL)) {
    console.log(
      '\nThey lead to this computer alone. For a team, set PLOVIN_SERVICES_ADDRESS to the address at which the others reach it: services/README.md says how.',
    )
  }
  if (services.firstLink) {
    console.log(
      `\nNobody has an account yet. This link makes the first one, once, within a day:\n\n  ${services.firstLink}\n`,
    )
  }
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => void services.close())
}

try {
  await (task ? backUpNow() : serve())
} catch (error) {
  console.error(error instanceof Error ? error.message : error)
  process.exitCode = 1
}
