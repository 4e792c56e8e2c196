// The system's own file dialogs: which program shows them, and what it is told. Every text goes in as an argument or as
// JSON, never as part of a script.

import { homedir } from 'node:os'
import { join } from 'node:path'
import { type Command, powershell } from '../run'
import type { Filter } from '../types'

/**
 * The Linux programs get this field by field as options, while macOS and Windows get it whole as
 * JSON. Whatever is added here must therefore survive JSON.stringify.
 */
export interface FileQuestion {
  kind: 'open' | 'folder' | 'save'
  title?: string
  /** The label of the button, which only macOS lets us choose. */
  button?: string
  multiple?: boolean
  /** The file offered for saving. */
  path?: string
  /**
   * Extensions come without a dot. Linux and Windows offer each filter by its name; the macOS
   * panel has one flat list of extensions, so the names are lost there.
   */
  filters?: Filter[]
}

/** Choosing begins in the user's own folder. Left to itself, zenity shows the files used last and no folder. */
const HOME = join(homedir(), '/')

/**
 * The caller splits the output into lines, so several files must be separated by line breaks,
 * which is not what zenity does by itself. Title, path and filter are each joined to their option
 * with "=", so a text that begins with a dash can't become an option.
 */
export const zenity = ({ kind, title, multiple, path = HOME, filters = [] }: FileQuestion): Command => ({
  program: 'zenity',
  args: [
    '--file-selection',
    ...(kind === 'folder' ? ['--directory'] : []),
    ...(kind === 'save' ? ['--save', '--confirm-overwrite'] : []),
    ...(multiple ? ['--multiple', '--separator=\n'] : []),
    ...(title ? [`--title=${title}`] : []),
    `--filename=${path}`,
    ...filters.map(({ name, extensions }) => `--file-filter=${name} | ${patterns(extensions)}`),
  ],
})

const KDIALOG = { open: '--getopenfilename', folder: '--getexistingdirectory', save: '--getsavefilename' }

/**
 * The order matters: the path must follow the option for the kind of dialog, and the filters
 * follow the path as one argument with a line for each, such as "Logs (*.log *.LOG)". Choosing a
 * folder takes no filters.
 */
export const kdialog = ({ kind, title, multiple, path = HOME, filters = [] }: FileQuestion): Command => ({
  program: 'kdialog',
  args: [
    ...(title ? ['--title', title] : []),
    ...(multiple ? ['--multiple', '--separate-output'] : []),
    KDIALOG[kind],
    path,
    ...(kind === 'folder' || !filters.length
      ? []
      : [filters.map(({ name, extensions }) => `${name} (${patterns(extensions)})`).join('\n')]),
  ],
})

/** As "*.png *.PNG", since both programs tell capital letters from small ones. */
const patterns = (extensions: string[]) =>
  extensions.flatMap(extension => [`*.${extension}`, `*.${extension.toUpperCase()}`]).join(' ')

/**
 * What "run" returns is printed by osascript: one path on each line, or an empty text when the
 * panel was dismissed, which the caller turns into an empty list. A path such as /home/a/log.txt
 * is split into the folder to begin in and the name to offer. The line break is escaped twice,
 * because this template would otherwise put a real one inside the script's string.
 */
const MACOS_SCRIPT = `
ObjC.import('AppKit')
function run([question]) {
  const { kind, title, button, multiple, path, filters = [] } = JSON.parse(question)
  const app = $.NSApplication.sharedApplication
  app.setActivationPolicy($.NSApplicationActivationPolicyAccessory)
  const panel = kind === 'save' ? $.NSSavePanel.savePanel : $.NSOpenPanel.openPanel
  if (title) panel.message = $(title)
  if (button) panel.prompt = $(button)
  panel.canCreateDirectories = true
  if (kind !== 'save') {
    panel.canChooseFiles = kind === 'open'
    panel.canChooseDirectories = kind === 'folder'
    panel.allowsMultipleSelection = Boolean(multiple)
  }
  if (path) {
    panel.directoryURL = $.NSURL.fileURLWithPath($(path).stringByDeletingLastPathComponent)
    panel.nameFieldStringValue = $(path).lastPathComponent
  }
  const extensions = filters.flatMap(filter => filter.extensions)
  if (extensions.length) panel.allowedFileTypes = $(extensions)
  app.activateIgnoringOtherApps(true)
  if (panel.runModal != $.NSModalResponseOK) return ''
  const urls = kind === 'save' ? [panel.URL] : ObjC.unwrap(panel.URLs)
  return urls.map(url => ObjC.unwrap(url.path)).join('\\n')
}`

/**
 * osascript hands what follows the script to its "run" function as a list, so the JSON arrives
 * there as the only item.
 */
export const osascript = (question: FileQuestion): Command => ({
  program: 'osascript',
  args: ['-l', 'JavaScript', '-e', MACOS_SCRIPT, JSON.stringify(question)],
})

/**
 * Prints the chosen paths one on each line, and nothing when dismissed. UTF-8 output keeps other
 * letters in paths intact, and the topmost owner keeps the dialog from opening behind other
 * windows. Filters become pairs, such as "Logs|*.log;*.txt". Since this is a template of
 * JavaScript, a dollar sign directly before a brace, or a backtick, would need escaping.
 */
const WINDOWS_SCRIPT = `
$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = [Text.Encoding]::UTF8
Add-Type -AssemblyName System.Windows.Forms
$question = $env:PLOVIN_QUESTION | ConvertFrom-Json
$owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
if ($question.kind -eq 'folder') {
  $dialog = New-Object System.Windows.Forms.FolderBrowserDialog
  $dialog.ShowNewFolderButton = $true
  if ($question.title) { $dialog.Description = $question.title }
  if ($dialog.ShowDialog($owner) -eq 'OK') { $dialog.SelectedPath }
  exit
}
if ($question.kind -eq 'save') { $dialog = New-Object System.Windows.Forms.SaveFileDialog }
else { $dialog = New-Object System.Windows.Forms.OpenFileDialog; $dialog.Multiselect = [bool]$question.multiple }
if ($question.title) { $dialog.Title = $question.title }
if ($question.path) {
  $dialog.InitialDirectory = [IO.Path]::GetDirectoryName($question.path)
  $dialog.FileName = [IO.Path]::GetFileName($question.path)
}
$dialog.Filter = @($question.filters | ForEach-Object {
  $patterns = @($_.extensions | ForEach-Object { '*.' + $_ }) -join ';'
  $_.name + '|' + $patterns
}) -join '|'
if ($dialog.ShowDialog($owner) -eq 'OK') { $dialog.FileNames }`

/**
 * The script reads the question from the environment, so titles and paths need no quoting for
 * PowerShell.
 */
export const windowsForms = (question: FileQuestion): Command =>
  powershell(WINDOWS_SCRIPT, { PLOVIN_QUESTION: JSON.stringify(question) })

/** The programs to try on a system, the best first. */
export const FILE_DIALOGS: Partial<Record<string, ((question: FileQuestion) => Command)[]>> = {
  linux: [zenity, kdialog],
  darwin: [osascript],
  win32: [windowsForms],
}
