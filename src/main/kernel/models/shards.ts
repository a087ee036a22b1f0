/** A large model comes in several files, "<stem>-00001-of-00003.gguf" and so on. */
export interface ShardName {
  stem: string
  index: number
  /** As written, with its leading zeros. */
  count: string
}

export function parseShardName(fileName: string): ShardName | undefined {
  const parts = /^(.*)-(\d{5})-of-(\d{5})\.gguf$/.exec(fileName)
  return parts ? { stem: parts[1]!, index: Number(parts[2]), count: parts[3]! } : undefined
}

export function shardName({ stem, count }: ShardName, index: number): string {
  return `${stem}-${String(index).padStart(5, '0')}-of-${count}.gguf`
}
