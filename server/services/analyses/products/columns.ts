import { DefaultDeserializer, DefaultSerializer } from 'node:v8';

/**
 * Numbers of many rows, kept as narrow as they can be: a large firm has millions of rows. What they stand for is the
 * value divided by `per`, so that amounts in lei and bani are whole numbers.
 */
export interface Column {
  values: Int8Array | Int16Array | Int32Array | Float64Array;
  per: number;
}

export function columnOf(values: Float64Array): Column {
  for (const per of [1, 100, 10_000]) {
    const largest = largestOf(values, per);
    if (largest === null) continue;
    const type = largest < 2 ** 7 ? Int8Array : largest < 2 ** 15 ? Int16Array : Int32Array;
    const whole = new type(values.length);
    for (let row = 0; row < whole.length; row += 1) whole[row] = Math.round((values[row] ?? 0) * per);
    return { values: whole, per };
  }
  return { values: values.slice(), per: 1 };
}

/** Null where some of them would lose something, or have no room. */
function largestOf(values: Float64Array, per: number): number | null {
  let largest = 0;
  for (const value of values) {
    const whole = Math.round(value * per);
    // Sums of amounts in lei end in some odd billionth.
    if (Math.abs(whole / per - value) > 1e-9 || Math.abs(whole) >= 2 ** 31) return null;
    largest = Math.max(largest, Math.abs(whole));
  }
  return largest;
}

export function valueAt({ values, per }: Column, row: number): number {
  return (values[row] ?? 0) / per;
}

/**
 * Writes a value so that its columns can be read where they stand: copying them takes longer than adding them up. The
 * content comes in pieces of this length, each made when it is asked for.
 */
export function packed(value: unknown, pieceLength: number): (() => Buffer)[] {
  const packer = new Packer();
  packer.writeHeader();
  packer.writeValue(value);
  const start = Buffer.alloc(8);
  start.writeDoubleLE(packer.end);
  const parts = [...packer.arrays, packer.releaseBuffer(), start];
  const length = parts.reduce((sum, { byteLength }) => sum + byteLength, 0);
  return Array.from({ length: Math.ceil(length / pieceLength) }, (_, piece) => () => {
    let before = -piece * pieceLength;
    return Buffer.concat(
      parts.map((part) => {
        const own = part.subarray(Math.max(0, -before), Math.max(0, pieceLength - before));
        before += part.byteLength;
        return own;
      }),
    );
  });
}

/** The value lives in the memory of its content, which begins where any number may stand. */
export function unpacked({ buffer, byteOffset, byteLength }: Uint8Array<ArrayBuffer>): unknown {
  const start = new DataView(buffer, byteOffset).getFloat64(byteLength - 8, true);
  const reader = new Unpacker(new Uint8Array(buffer, byteOffset + start, byteLength - 8 - start));
  reader.buffer = buffer;
  reader.offset = byteOffset;
  reader.readHeader();
  return reader.readValue();
}

const types = [Int8Array, Int16Array, Int32Array, Float64Array, Uint8Array];
type Numbers = InstanceType<(typeof types)[number]>;

class Packer extends DefaultSerializer {
  readonly arrays: Uint8Array[] = [];
  end = 0;

  _writeHostObject(numbers: Numbers): void {
    this.writeUint32(types.findIndex((type) => numbers instanceof type));
    this.writeUint32(numbers.length);
    this.writeDouble(this.end);
    const { buffer, byteOffset, byteLength } = numbers;
    // The next one begins where any number may stand.
    const gap = -byteLength & 7;
    this.arrays.push(new Uint8Array(buffer, byteOffset, byteLength), new Uint8Array(gap));
    this.end += byteLength + gap;
  }
}

class Unpacker extends DefaultDeserializer {
  buffer = new ArrayBuffer();
  offset = 0;

  _readHostObject(): Numbers {
    const type = types[this.readUint32()] ?? Uint8Array;
    const length = this.readUint32();
    return new type(this.buffer, this.offset + this.readDouble(), length);
  }
}
