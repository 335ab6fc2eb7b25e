export type { ConversionOptions } from './codec'
export { proto } from './generated/proto'
export { Long, longToNumber, longToString } from './long'
export { splitRecords } from './split'
