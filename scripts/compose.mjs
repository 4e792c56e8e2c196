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
import { dirname, join } from 'node:path'
import { installDebianPackages, isDebianRoot, reachDebianMirror, root } from './prepare.mjs'

/** Where it is put when Debian's package can't be installed. */
const OWN_COPY = join(root, 'node_modules', '.docker', 'docker-compose')
/** Where Debian's package puts it, from the root of the system. */
const PATH_IN_PACKAGE = 'usr/libexec/docker/cli-plugins/docker-compose'
const POSSIBLE_PATHS = [
  OWN_COPY,
  `/${PATH_IN_PACKAGE}`,
  '/usr/lib/docker/cli-plugins/docker-compose',
  '/usr/local/libexec/docker/cli-plugins/docker-compose',
  '/usr/local/lib/docker/cli-plugins/docker-compose',
  join(homedir(), '.docker/cli-plugins/docker-compose'),
]

/** The plugin's path, or null. */
export const findCompose = () => POSSIBLE_PATHS.find(existsSync) ?? null

/** Brings Docker Compose where that needs nobody's password. Otherwise `findCompose` goes on answering null. */
export function ensureCompose() {
  if (findCompose() || !isDebianRoot() || !reachDebianMirror()) return
  const release = readFileSync('/etc/os-release', 'utf8')
  const isDebian12 = /^VERSION_CODENAME=bookworm$/m.test(release)
  // The package of Debian 12 is an older program of the same name, which is no plugin.
  if (isDebian12) takeFromNextDebian()
  else installDebianPackages('docker-compose')
}

/** The package of Debian 13 also runs on Debian 12. It is only unpacked, so that the system stays as it is. */
function takeFromNextDebian() {
  console.log('Fetching docker-compose of Debian 13 …')
  const folder = mkdtempSync(join(tmpdir(), 'plovin-compose-'))
  try {
    const aptOptions = optionsForNextDebian(folder)
    if (!aptOptions) return
    const run = (program, ...args) =>
      spawnSync(program, args, { cwd: folder, stdio: ['ignore', 'ignore', 'inherit'] }).status === 0
    const isUnpacked =
      run('apt-get', ...aptOptions, '-qq', 'update') &&
      run('apt-get', ...aptOptions, '-qq', 'download', 'docker-compose') &&
      run('sh', '-c', 'dpkg-deb -x docker-compose_*.deb .')
    if (!isUnpacked) return

    mkdirSync(dirname(OWN_COPY), { recursive: true })
    copyFileSync(join(folder, PATH_IN_PACKAGE), OWN_COPY)
    chmodSync(OWN_COPY, 0o755)
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

/**
 * The options with which apt-get takes packages from Debian 13, and keeps all that it notes in `folder`. Null where the
 * system's own list of sources isn't found.
 */
function optionsForNextDebian(folder) {
  const systemSources = ['/etc/apt/sources.list.d/debian.sources', '/etc/apt/sources.list'].find(existsSync)
  if (!systemSources) return null
  // apt tells the two forms of such a list by the ending of its name.
  const sources = join(folder, systemSources.endsWith('.list') ? 'next.list' : 'next.sources')
  writeFileSync(sources, readFileSync(systemSources, 'utf8').replaceAll('bookworm', 'trixie'))
  mkdirSync(join(folder, 'lists', 'partial'), { recursive: true })
  mkdirSync(join(folder, 'cache'))

  const settings = {
    'Dir::Etc::SourceList': sources,
    'Dir::Etc::SourceParts': '/dev/null',
    'Dir::State::Lists': join(folder, 'lists'),
    'Dir::Cache': join(folder, 'cache'),
    // apt would fetch as a user of its own, who may not write to this folder.
    'APT::Sandbox::User': 'root',
  }
  return Object.entries(settings).flatMap(([name, value]) => ['-o', `${name}=${value}`])
}
