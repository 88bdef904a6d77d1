import type { SecretStorage } from '../../src/main/base/secretStorage.ts';

/** The system's secret storage for tests: it hides nothing from whoever reads this file, but no text stays as it was. */
export class FakeSecretStorage implements SecretStorage {
  isAvailable = true;
  /** What was encrypted before the last change wants to be encrypted anew. */
  generation = 1;

  async isAsyncEncryptionAvailable(): Promise<boolean> {
    return this.isAvailable;
  }

  async encryptStringAsync(text: string): Promise<Uint8Array> {
    return Uint8Array.of(this.generation, ...Buffer.from(text).map((byte) => byte ^ 0xa5));
  }

  async decryptStringAsync(sealed: Uint8Array): Promise<{ result: string; shouldReEncrypt: boolean }> {
    const [generation, ...bytes] = sealed;
    if (!generation || generation > this.generation) throw new Error('Sealed by somebody else');
    const result = Buffer.from(bytes.map((byte) => byte ^ 0xa5)).toString();
    return { result, shouldReEncrypt: generation !== this.generation };
  }
}
