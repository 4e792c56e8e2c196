// Says which computer this is, in words that its owner knows: "Lenovo ThinkPad X1 Carbon Gen 9", "macOS 14.5".

import { readFile } from 'node:fs/promises'
import { release } from 'node:os'
import { join } from 'node:path/win32'
import { COPY, type Env, type Family, OS } from '../../core/platform'
import { run } from '../../core/process'
import { modelName } from './model-name'

const TIMEOUT_MS = 8000

export interface DeviceFacts {
  /** "Lenovo ThinkPad X1 Carbon Gen 9" */
  model: string
  /** "macOS 14.5" */
  os: string
}

/** How the computer is asked. Tests bring their own. */
export interface Readers {
  /** What the program prints. Empty when it fails. */
  run(file: string, args: string[]): Promise<string>
  /** Null: there is no such file. */
  readFile(path: string): Promise<string | null>
  env: Env
}

const READERS: Readers = {
  async run(file, args) {
    const { code, stdout } = await run(file, args, { timeoutMs: TIMEOUT_MS, windowsHide: true })
    return code === 0 ? stdout : ''
  },
  readFile: path => readFile(path, 'utf8').catch(() => null),
  env: process.env,
}

let facts: Promise<DeviceFacts> | null = null

/** The facts are found out once, and stay until the application ends. */
export function device(): Promise<DeviceFacts> {
  facts ??= describeDevice(OS.family, release(), READERS)
  return facts
}

export async function describeDevice(family: Family, kernel: string, readers: Readers): Promise<DeviceFacts> {
  const [model, os] = await Promise.all([
    readModel[family](readers).catch(() => null),
    systemName(family, kernel, readers),
  ])
  return { model: model || COPY[family].ThisDevice, os }
}

async function systemName(family: Family, kernel: string, readers: Readers): Promise<string> {
  const { name } = COPY[family]
  if (family === 'windows') {
    // Windows 11 still calls itself version 10, with a higher build number.
    const build = Number(kernel.split('.')[2] ?? 0)
    return `${name} ${build >= 22_000 ? 11 : 10}`
  }
  // The kernel of macOS has a version number of its own.
  const version = family === 'mac' ? await readers.run('/usr/bin/sw_vers', ['-productVersion']) : kernel
  return `${name} ${version.trim().replace(/(\.0)+$/, '')}`.trim()
}

const readModel: Record<Family, (readers: Readers) => Promise<string | null>> = {
  async mac(readers) {
    const args = ['SPHardwareDataType', '-json']
    const report = JSON.parse(await readers.run('/usr/sbin/system_profiler', args))
    return report.SPHardwareDataType[0].machine_name
  },

  async windows(readers) {
    const program = join(readers.env.SystemRoot || 'C:\\Windows', 'System32', 'reg.exe')
    const values = parseRegQuery(
      await readers.run(program, ['query', 'HKLM\\HARDWARE\\DESCRIPTION\\System\\BIOS']),
    )
    return modelName(values.SystemManufacturer, values.SystemProductName, values.SystemVersion)
  },

  async linux(readers) {
    const [vendor, product, version] = await Promise.all(
      ['sys_vendor', 'product_name', 'product_version'].map(name =>
        readers.readFile(`/sys/class/dmi/id/${name}`),
      ),
    )
    return modelName(vendor, product, version)
  },
}

/** The values by their names, from lines like "    SystemManufacturer    REG_SZ    LENOVO". */
function parseRegQuery(output: string): Record<string, string> {
  const lines = output.split(/\r?\n/).map(line => /^\s+(\S+)\s+REG_\w+(.*)$/.exec(line))
  return Object.fromEntries(lines.flatMap(line => (line ? [[line[1], line[2]?.trim()]] : [])))
}
