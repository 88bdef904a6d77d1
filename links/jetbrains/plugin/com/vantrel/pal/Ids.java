package com.vantrel.pal;

import java.security.SecureRandom;
import java.util.HexFormat;

/** Random ids. */
final class Ids {
  private static final SecureRandom random = new SecureRandom();

  private Ids() {}

  static String next() {
    byte[] bytes = new byte[16];
    random.nextBytes(bytes);
    return HexFormat.of().formatHex(bytes);
  }
}
