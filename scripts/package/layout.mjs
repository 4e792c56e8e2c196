// Lays out an installation: what the user starts, the version in use, and all that this version needs to run.

import { spawnSync } from 'node:child_process'
import { chmodSync, copyFileSync, cpSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { root } from '../prepare.mjs'
import { licences } from './licences.mjs'
import { bringNode } from './node.mjs'

/** Libraries with binaries of their own, which the build can't hold. */
const WITH_BINARIES = ['libsql', '@napi-rs/keyring', 'sharp']

const LAUNCHER = `#!/bin/sh
# Starts the version that is named in "current". With "mcp-bridge" as its first word it connects a program that speaks
# MCP over its own input and output.
here=$(dirname "$(readlink -f "$0")")
version=$here/$(cat "$here/current")
if [ "$1" = mcp-bridge ]; then
  shift
  exec "$version/node" "$version/main/mcp-bridge.js" "$@"
fi
if [ -f "$here/settings.env" ]; then set -- "--env-file=$here/settings.env" "$version/main/index.js" "$@"
else set -- "$version/main/index.js" "$@"; fi
exec "$version/node" "$@"
`

/**
 * The settings as lines that Node.js reads with --env-file. Without quotes it would cut an address at its "#", and a value
 * of two lines would be two settings.
 */
export function settingsText(settings) {
  const inQuotes = value => {
    const quote = ["'", '`', '"'].find(mark => !value.includes(mark)) ?? ''
    return quote + value + quote
  }
  return Object.entries(settings)
    .map(([name, value]) => `${name}=${inQuotes(value)}\n`)
    .join('')
}

/**
 * Makes an installation in `folder`/plovin-arbenza, and answers that path. `build` is the path of a build as `ensureBuild`
 * makes it.
 */
export function layOut(folder, { version, build, settings }) {
  const installation = join(folder, 'plovin-arbenza')
  // An update puts its own folder beside this one.
  const versionFolder = join(installation, version)
  mkdirSync(versionFolder, { recursive: true })

  for (const part of ['main', 'renderer', 'page', 'vask']) {
    cpSync(join(build, part), join(versionFolder, part), { recursive: true })
  }
  copyFileSync(join(root, 'main', 'updates', 'install', 'switch.mjs'), join(versionFolder, 'switch.mjs'))
  bringNode(versionFolder)
  for (const name of withDependencies(WITH_BINARIES)) {
    cpSync(join(root, 'node_modules', name), join(versionFolder, 'node_modules', name), { recursive: true })
  }
  writeFileSync(join(versionFolder, 'licences.txt'), licences())

  writeFileSync(join(installation, 'current'), `${version}\n`)
  writeFileSync(join(installation, 'settings.env'), settingsText(settings))
  writeFileSync(join(installation, 'plovin-arbenza'), LAUNCHER)
  chmodSync(join(installation, 'plovin-arbenza'), 0o755)
  return installation
}

/**
 * How the names of packages end that are for the other C library of Linux. npm installs the database's library for both,
 * and the Node.js that a package brings runs on one of them only.
 */
const OTHER_C_LIBRARY = process.report.getReport().header.glibcVersionRuntime ? '-musl' : '-gnu'

/** The names of these libraries and of all that they need. What is for other systems isn't installed, and left out. */
function withDependencies(names, found = new Set()) {
  for (const name of names) {
    const packageJson = join(root, 'node_modules', name, 'package.json')
    if (found.has(name) || name.endsWith(OTHER_C_LIBRARY) || !existsSync(packageJson)) continue
    found.add(name)
    const { dependencies, optionalDependencies } = JSON.parse(readFileSync(packageJson, 'utf8'))
    withDependencies(Object.keys({ ...dependencies, ...optionalDependencies }), found)
  }
  return found
}

/**
 * Zips the installation that lies in `folder`, and answers whether a program was found that can. `options` are for `zip`
 * alone.
 */
export function zipInstallation(folder, zipFile, ...options) {
  const commands = [
    ['zip', '-q', '-r', '-y', ...options, zipFile, 'plovin-arbenza'],
    ['python3', '-m', 'zipfile', '-c', zipFile, 'plovin-arbenza'],
  ]
  return commands.some(([program, ...args]) => {
    const { status } = spawnSync(program, args, { cwd: folder, stdio: ['ignore', 'ignore', 'inherit'] })
    return status === 0
  })
}
