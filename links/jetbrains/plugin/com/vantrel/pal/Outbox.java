package com.vantrel.pal;

import java.io.IOException;
import java.nio.ByteBuffer;
import java.nio.channels.FileChannel;
import java.nio.charset.StandardCharsets;
import java.nio.file.Files;
import java.nio.file.Path;
import java.nio.file.StandardCopyOption;
import java.nio.file.StandardOpenOption;
import java.nio.file.attribute.FileAttribute;
import java.nio.file.attribute.PosixFilePermission;
import java.nio.file.attribute.PosixFilePermissions;
import java.util.Set;
import java.util.UUID;
import java.util.regex.Pattern;
import java.util.stream.Stream;

/**
 * The folder from which the pet reads events. It exists only where a pet is installed; elsewhere nothing is written.
 */
final class Outbox {
  /** No more events are written while so many wait, since the pet may be off for weeks. */
  private static final int WAITING_LIMIT = 200;

  private static final Pattern EVENT_FILE = Pattern.compile("(event|heartbeat)-[0-9a-f]{32}\\.json");
  private static final Set<PosixFilePermission> OWNER_ONLY = PosixFilePermissions.fromString("rw-------");

  private final Path folder;

  Outbox(Path folder) {
    this.folder = folder;
  }

  static Outbox ofUser() {
    String elsewhere = System.getenv("VANTREL_APPLICATION_RUNTIME_OUTBOX");
    boolean isElsewhere = elsewhere != null && !elsewhere.isEmpty();
    return new Outbox(
        isElsewhere
            ? Path.of(elsewhere)
            : Path.of(System.getProperty("user.home"), ".vantrel-pal", "application-runtime-outbox"));
  }

  /** The pet finds the complete file or none. */
  void publish(String name, String content) throws IOException {
    if (!hasRoom()) return;
    Path temporary = folder.resolve(".vantrel-" + UUID.randomUUID() + ".tmp");
    try {
      write(temporary, content);
      Files.move(temporary, folder.resolve(name), StandardCopyOption.ATOMIC_MOVE);
    } finally {
      Files.deleteIfExists(temporary);
    }
  }

  private boolean hasRoom() throws IOException {
    if (!Files.isDirectory(folder)) return false;
    try (Stream<Path> files = Files.list(folder)) {
      return files.filter(file -> EVENT_FILE.matcher(file.getFileName().toString()).matches()).count() < WAITING_LIMIT;
    }
  }

  private static void write(Path file, String content) throws IOException {
    boolean knowsModes = file.getFileSystem().supportedFileAttributeViews().contains("posix");
    FileAttribute<?>[] mode =
        knowsModes ? new FileAttribute<?>[] {PosixFilePermissions.asFileAttribute(OWNER_ONLY)} : new FileAttribute<?>[0];
    Set<StandardOpenOption> create = Set.of(StandardOpenOption.CREATE_NEW, StandardOpenOption.WRITE);
    try (FileChannel channel = FileChannel.open(file, create, mode)) {
      // The IDE's umask may have removed permissions.
      if (knowsModes) Files.setPosixFilePermissions(file, OWNER_ONLY);
      ByteBuffer bytes = ByteBuffer.wrap(content.getBytes(StandardCharsets.UTF_8));
      while (bytes.hasRemaining()) channel.write(bytes);
      channel.force(true);
    }
  }
}
