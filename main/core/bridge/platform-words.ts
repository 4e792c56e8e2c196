// How a machine is spoken of, by its system: the words that both the main process and the screens use for it, its key
// store and its programs.

export type Family = 'mac' | 'windows' | 'linux'

/**
 * `noKeychain` and `lockedKeychain` say what is wrong, and what helps. The sentence that they stand in goes on after them, as
 * "… Unlock it first."
 */
export const COPY = {
  mac: {
    name: 'macOS',
    device: 'Mac',
    devices: 'Macs',
    thisDevice: 'this Mac',
    ThisDevice: 'This Mac',
    keychain: 'Keychain',
    inKeychain: 'in this Mac’s Keychain',
    noKeychain: 'this Mac’s Keychain doesn’t open. Unlock it',
    lockedKeychain: 'this Mac’s Keychain doesn’t open. Unlock it',
    fileManager: 'Finder',
    dockerEngines: 'Docker Desktop, OrbStack or Colima',
  },
  windows: {
    name: 'Windows',
    device: 'PC',
    devices: 'PCs',
    thisDevice: 'this PC',
    ThisDevice: 'This PC',
    keychain: 'Windows Data Protection',
    inKeychain: 'with Windows Data Protection on this PC',
    noKeychain: 'Windows Data Protection doesn’t open on this PC. Sign in to Windows again',
    lockedKeychain: 'Windows Data Protection doesn’t open on this PC. Sign in to Windows again',
    fileManager: 'File Explorer',
    dockerEngines: 'Docker Desktop or Docker in WSL',
  },
  linux: {
    name: 'Linux',
    device: 'computer',
    devices: 'computers',
    thisDevice: 'this computer',
    ThisDevice: 'This computer',
    keychain: 'system keyring',
    inKeychain: 'in this computer’s keyring',
    noKeychain: 'this computer has no keyring. Install GNOME Keyring or KWallet',
    lockedKeychain: 'this computer’s keyring is locked. Unlock it',
    fileManager: 'file manager',
    dockerEngines: 'Docker Engine or Docker Desktop',
  },
} as const satisfies Record<Family, Record<string, string>>

export const osFamily = (platform: string): Family => {
  if (platform === 'darwin') return 'mac'
  if (platform === 'win32') return 'windows'
  return 'linux'
}

export function platformCopy(platform: string) {
  const family = osFamily(platform)
  const shortcut = (keys: string) => (family === 'mac' ? keys : pcShortcut(keys))
  return { family, ...COPY[family], shortcut }
}

/** What a PC's keyboard has in place of a Mac's keys. */
export const KEY_NAMES: Readonly<Record<string, string>> = {
  '⌘': 'Ctrl',
  '⌃': 'Ctrl',
  '⌥': 'Alt',
  '⇧': 'Shift',
  '↩': 'Enter',
  '↵': 'Enter',
  '⏎': 'Enter',
  '⌫': 'Backspace',
  '⎋': 'Esc',
}

/** "⌘⇧P" as a PC's keyboard names it: "Ctrl+Shift+P". */
export const pcShortcut = (keys: string): string =>
  keys
    .split(/([⌘⌃⌥⇧↩↵⏎⌫⎋])/)
    .filter(Boolean)
    .map(key => KEY_NAMES[key] ?? key)
    .join('+')
