// The Node.js that rides along in a package: the one that the package is made with. Whoever unpacks it may have none.

import { spawnSync } from 'node:child_process'
import { chmodSync, copyFileSync, cpSync, existsSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'

/** What every Linux has on which a browser runs: the C library, in some parts, and those of the compiler for C++. */
const LIBRARIES_EVERYWHERE = /^(linux-vdso|ld-|lib(c|m|dl|rt|pthread|stdc\+\+|gcc_s)\.)/

/** Those of the libraries that many computers lack: "libatomic.so.1" for "/lib/x86_64-linux-gnu/libatomic.so.1".
 * @type {(paths: string[]) => string[]} */
export const rareLibraries = paths =>
  paths.map(path => basename(path)).filter(name => !LIBRARIES_EVERYWHERE.test(name))

/** npm as it comes with every Node.js. Null where the system has it in a package of its own. */
export function npmFolder() {
  const folder = join(process.execPath, '..', '..', 'lib', 'node_modules', 'npm')
  return existsSync(folder) ? folder : null
}

/** Why other computers couldn't use this Node.js; null when they can. */
export function whyNotPortable() {
  const script = 'process.report.getReport().sharedObjects.join("\\n")'
  // Without the environment, which can add libraries of the user's own.
  const { stdout } = spawnSync(process.execPath, ['-p', script], { env: {}, encoding: 'utf8' })
  const rare = rareLibraries(stdout.trim().split('\n'))
  const advice = 'Make the package with Node.js 24 from https://nodejs.org.'
  if (rare.length) {
    return `This is Node.js ${process.versions.node}, and needs ${rare.join(', ')}, which other computers may lack.\n${advice}`
  }
  return npmFolder()
    ? null
    : `This Node.js came without npm, which colleagues need for the agents.\n${advice}`
}

/** Starts one of npm's programs with the Node.js beside it. */
const starterOf = program => `#!/bin/sh
here=$(dirname "$(readlink -f "$0")")
exec "$here/node" "$here/node_modules/npm/bin/${program}-cli.js" "$@"
`

/**
 * npm's own place for what its distributor sets: people's settings go before it. By itself, npm would install into the
 * folder above its Node.js, where the next update removes it and no PATH leads.
 */
const NPM_SETTINGS = `prefix = \${HOME}/.local
; A newer npm comes with the next package.
update-notifier = false
`

/** Puts Node.js and npm into a version's folder. The application finds npm beside the Node.js that it runs on. */
export function bringNode(versionFolder) {
  copyFileSync(process.execPath, join(versionFolder, 'node'))
  chmodSync(join(versionFolder, 'node'), 0o755)

  const npm = join(versionFolder, 'node_modules', 'npm')
  cpSync(npmFolder(), npm, { recursive: true, verbatimSymlinks: true })
  writeFileSync(join(npm, 'npmrc'), NPM_SETTINGS)
  for (const program of ['npm', 'npx']) {
    writeFileSync(join(versionFolder, program), starterOf(program), { mode: 0o755 })
  }
}
