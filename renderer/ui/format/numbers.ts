export * from '../../../common/amounts'
export { pad2 } from '../../../common/texts'
