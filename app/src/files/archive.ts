// The zip archive that a Word file or a presentation is. A small one can unpack to any size.
import JSZip from "jszip";

const MIB = 1024 ** 2;
const MOST_BYTES = 512 * MIB;
// Parsed, it takes many times its size, and the page's own thread for about a second per megabyte.
const MOST_XML_BYTES = 16 * MIB;

type Streamed = { internalStream(type: "uint8array"): JSZip.JSZipStreamHelper<Uint8Array<ArrayBuffer>> };

class TooLarge extends Error {
  override message = "it unpacks to more than can be shown here";
}

export class Archive {
  private unpacked = 0;
  private unpackedXml = 0;

  private constructor(
    private readonly zip: JSZip,
    private readonly mostXml: number,
  ) {}

  static async open(bytes: ArrayBuffer, mostXml = MOST_XML_BYTES) {
    return new Archive(await JSZip.loadAsync(bytes), mostXml);
  }

  async bytes(path: string, isXml = false): Promise<Blob | undefined> {
    const stream = (this.zip.file(path) as Streamed | null)?.internalStream("uint8array");
    if (!stream) return undefined;
    return new Promise((resolve, reject) => {
      const chunks: BlobPart[] = [];
      stream.on("data", (chunk) => {
        this.unpacked += chunk.length;
        if (isXml) this.unpackedXml += chunk.length;
        if (this.unpacked <= MOST_BYTES && this.unpackedXml <= this.mostXml) return void chunks.push(chunk);
        stream.pause();
        reject(new TooLarge());
      });
      stream.on("error", reject);
      stream.on("end", () => resolve(new Blob(chunks)));
      stream.resume();
    });
  }

  /** The names of the files in it; none when it is no archive. */
  static async list(bytes: ArrayBuffer): Promise<string[]> {
    const archive = await Archive.open(bytes).catch(() => undefined);
    return Object.keys(archive?.zip.files ?? {});
  }

  /**
   * For a library that unpacks without a bound. Damage is left for the library to tell. Gives the names of the files
   * in it.
   */
  static async refuseTooLarge(bytes: ArrayBuffer, mostXml: number): Promise<string[]> {
    const archive = await Archive.open(bytes, mostXml).catch(() => undefined);
    const paths = Object.keys(archive?.zip.files ?? {});
    for (const path of paths) {
      await archive?.bytes(path, /\.(xml|rels)$/i.test(path)).catch((error) => {
        if (error instanceof TooLarge) throw error;
      });
    }
    return paths;
  }
}
