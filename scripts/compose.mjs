// Finds Docker Compose as a plugin, for the tests of deployments with a compose file.

import { spawnSync } from 'node:child_process'
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { installDebianPackages, isDebianRoot, mirrorAnswers, root } from './prepare.mjs'

const own = join(root, 'node_modules', '.docker', 'docker-compose')
const INSTALLED = 'usr/libexec/docker/cli-plugins/docker-compose'
const places = [
  own,
  `/${INSTALLED}`,
  '/usr/lib/docker/cli-plugins/docker-compose',
  '/usr/local/libexec/docker/cli-plugins/docker-compose',
  '/usr/local/lib/docker/cli-plugins/docker-compose',
  join(homedir(), '.docker/cli-plugins/docker-compose'),
]

export const findCompose = () => places.find(existsSync) ?? null

export function ensureCompose() {
  if (findCompose() || !isDebianRoot() || !mirrorAnswers()) return
  const release = readFileSync('/etc/os-release', 'utf8')
  // Its own package is the old program, which is no plugin.
  if (/^VERSION_CODENAME=bookworm$/m.test(release)) takeFromNextDebian()
  else installDebianPackages('docker-compose')
}

/** The package of Debian 13 runs on 12. It is unpacked here, and the system stays as it is. */
function takeFromNextDebian() {
  console.log('Fetching docker-compose of Debian 13 …')
  const folder = mkdtempSync(join(tmpdir(), 'plovin-compose-'))
  try {
    const sources = ['/etc/apt/sources.list.d/debian.sources', '/etc/apt/sources.list'].find(existsSync)
    if (!sources) return
    const list = join(folder, sources.endsWith('.list') ? 'next.list' : 'next.sources')
    writeFileSync(list, readFileSync(sources, 'utf8').replaceAll('bookworm', 'trixie'))
    mkdirSync(join(folder, 'lists', 'partial'), { recursive: true })
    mkdirSync(join(folder, 'cache'))
    const settings = {
      'Dir::Etc::SourceList': list,
      'Dir::Etc::SourceParts': '/dev/null',
      'Dir::State::Lists': join(folder, 'lists'),
      'Dir::Cache': join(folder, 'cache'),
      'APT::Sandbox::User': 'root',
    }
    const options = Object.entries(settings).flatMap(([name, value]) => ['-o', `${name}=${value}`])
    const run = (program, ...args) =>
      spawnSync(program, args, { cwd: folder, stdio: ['ignore', 'ignore', 'inherit'] }).status === 0
    const done =
      run('apt-get', ...options, '-qq', 'update') &&
      run('apt-get', ...options, '-qq', 'download', 'docker-compose') &&
      run('sh', '-c', 'dpkg-deb -x docker-compose_*.deb .')
    if (!done) return
    mkdirSync(join(own, '..'), { recursive: true })
    copyFileSync(join(folder, INSTALLED), own)
    chmodSync(own, 0o755)
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}
