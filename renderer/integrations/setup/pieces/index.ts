/** What every setup panel is made of. */
export { ConnectButton, connectStep } from './connect'
export { Note } from './note'
export { Section, Step, type StepState, Steps } from './steps'
export { TerminalLog } from './terminal-log'
export { BreakableText, ExternalLink } from './text'
export { ToolList } from './tool-list'
export { DeviceCode, WaitingBox } from './waiting'
