/** Reads a whole file and says now and then how much of it, as a share from 0 to 1 where that is known. */
export function readDataUrl(file: Blob, onProgress: (share: number | null) => void): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  const reader = new FileReader();
  reader.onprogress = ({ lengthComputable, loaded, total }) =>
    onProgress(lengthComputable && total > 0 ? loaded / total : null);
  reader.onload = () => resolve(String(reader.result));
  reader.onerror = () => reject(reader.error);
  reader.readAsDataURL(file);
  return promise;
}
