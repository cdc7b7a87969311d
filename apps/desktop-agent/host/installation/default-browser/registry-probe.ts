/**
 * A script for Windows' PowerShell that reads one text value of the registry and prints `{ status, value }`. Unlike the
 * registry tool it tells a value that is missing from one that cannot be read, and writes every letter as it is.
 * `$place` holds the key and the value's name, each in Base64.
 */
export const REGISTRY_PROBE = String.raw`
$answer = @{ status = 'unknown'; value = '' }
try {
  Add-Type -ErrorAction Stop -TypeDefinition @'
using System;
using System.Runtime.InteropServices;
using System.Text;

public static class OrvanRegistryProbe {
  const int QueryValue = 1;
  const int MostBytes = 65536;

  [DllImport("advapi32.dll", CharSet = CharSet.Unicode, ExactSpelling = true)]
  static extern int RegOpenKeyExW(IntPtr hive, string path, int options, int access, out IntPtr key);
  [DllImport("advapi32.dll", CharSet = CharSet.Unicode, ExactSpelling = true)]
  static extern int RegQueryValueExW(IntPtr key, string name, IntPtr reserved, out int type, byte[] data, ref int size);
  [DllImport("advapi32.dll", ExactSpelling = true)]
  static extern int RegCloseKey(IntPtr key);

  public static string[] Read(string place, string name) {
    int end = place.IndexOf('\\');
    int hive = end < 0 ? 0 : HiveOf(place.Substring(0, end));
    if (hive == 0) return Unknown();
    IntPtr key;
    int result = RegOpenKeyExW(new IntPtr(hive), place.Substring(end + 1), 0, QueryValue, out key);
    if (result != 0) return Failed(result);
    try {
      return ReadValue(key, name == "(Default)" ? null : name);
    } finally {
      RegCloseKey(key);
    }
  }

  static string[] ReadValue(IntPtr key, string name) {
    int type;
    int size = 0;
    int result = RegQueryValueExW(key, name, IntPtr.Zero, out type, null, ref size);
    if (result != 0) return Failed(result);
    if (!IsText(type) || size < 0 || size > MostBytes) return Unknown();
    byte[] data = new byte[size];
    int read = size;
    result = RegQueryValueExW(key, name, IntPtr.Zero, out type, data, ref read);
    if (result != 0) return Failed(result);
    if (!IsText(type) || read < 0 || read > size || read % 2 != 0) return Unknown();
    return new string[] { "found", Encoding.Unicode.GetString(data, 0, read).TrimEnd('\0') };
  }

  static int HiveOf(string name) {
    if (name == "HKCR") return unchecked((int)0x80000000);
    if (name == "HKCU") return unchecked((int)0x80000001);
    if (name == "HKLM") return unchecked((int)0x80000002);
    return 0;
  }

  static bool IsText(int type) { return type == 1 || type == 2; }
  static string[] Unknown() { return new string[] { "unknown", "" }; }
  static string[] Failed(int error) {
    return new string[] { error == 2 || error == 3 ? "missing" : "unknown", "" };
  }
}
'@
  $key, $name = $place | ForEach-Object { [Text.Encoding]::UTF8.GetString([Convert]::FromBase64String($_)) }
  $answer.status, $answer.value = [OrvanRegistryProbe]::Read($key, $name)
} catch {}
$bytes = [Text.Encoding]::UTF8.GetBytes((ConvertTo-Json -Compress $answer))
$out = [Console]::OpenStandardOutput()
$out.Write($bytes, 0, $bytes.Length)
$out.Flush()
`;
