// Lays out an installation: what the user starts, the version in use, and all that this version needs to run.

import { spawnSync } from 'node:child_process'
import { chmodSync, copyFileSync, cpSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { root } from '../prepare.mjs'
import { licences } from './licences.mjs'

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

/** Without quotes Node.js would cut an address at its "#", and a value of two lines would be two settings. */
export function settingsText(settings) {
  const quoted = value => {
    const mark = ["'", '`', '"'].find(mark => !value.includes(mark)) ?? ''
    return mark + value + mark
  }
  return Object.entries(settings)
    .map(([name, value]) => `${name}=${quoted(value)}\n`)
    .join('')
}

/** Into `folder`/plovin-arbenza. `build` is a folder as `ensureBuild` gives it. */
export function layOut(folder, { version, build, settings }) {
  const base = join(folder, 'plovin-arbenza')
  const place = join(base, version)
  mkdirSync(place, { recursive: true })
  for (const part of ['main', 'renderer', 'page', 'vask']) {
    cpSync(join(build, part), join(place, part), { recursive: true })
  }
  copyFileSync(join(root, 'main', 'updates', 'install', 'switch.mjs'), join(place, 'switch.mjs'))
  copyFileSync(process.execPath, join(place, 'node'))
  chmodSync(join(place, 'node'), 0o755)
  for (const name of librariesUnder(WITH_BINARIES)) {
    cpSync(join(root, 'node_modules', name), join(place, 'node_modules', name), { recursive: true })
  }
  writeFileSync(join(place, 'licences.txt'), licences())
  writeFileSync(join(base, 'current'), `${version}\n`)
  writeFileSync(join(base, 'settings.env'), settingsText(settings))
  writeFileSync(join(base, 'plovin-arbenza'), LAUNCHER)
  chmodSync(join(base, 'plovin-arbenza'), 0o755)
  return base
}

/** npm installs the database's library for both kinds of Linux, and the package's own Node.js runs on one. */
const OTHER_LINUX = process.report.getReport().header.glibcVersionRuntime ? '-musl' : '-gnu'

/** As they are installed here: those for other systems aren't there. */
function librariesUnder(names, found = new Set()) {
  for (const name of names) {
    const facts = join(root, 'node_modules', name, 'package.json')
    if (found.has(name) || name.endsWith(OTHER_LINUX) || !existsSync(facts)) continue
    found.add(name)
    const { dependencies, optionalDependencies } = JSON.parse(readFileSync(facts, 'utf8'))
    librariesUnder(Object.keys({ ...dependencies, ...optionalDependencies }), found)
  }
  return found
}

/** Puts what stands in `folder` into one file. False: nothing on this computer can. */
export function zipped(folder, file, ...options) {
  const programs = [
    ['zip', '-q', '-r', '-y', ...options, file, 'plovin-arbenza'],
    ['python3', '-m', 'zipfile', '-c', file, 'plovin-arbenza'],
  ]
  return programs.some(([program, ...args]) => {
    const { status } = spawnSync(program, args, { cwd: folder, stdio: ['ignore', 'ignore', 'inherit'] })
    return status === 0
  })
}
