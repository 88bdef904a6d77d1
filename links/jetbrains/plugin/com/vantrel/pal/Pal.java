package com.vantrel.pal;

import com.intellij.ide.util.PropertiesComponent;
import com.intellij.openapi.application.ApplicationInfo;
import java.time.Instant;
import java.time.temporal.ChronoUnit;
import java.util.concurrent.Executors;
import java.util.concurrent.ScheduledExecutorService;
import java.util.concurrent.TimeUnit;
import java.util.function.Consumer;
import java.util.function.Supplier;

/**
 * Tells the pet that something starts or ends in this IDE, and how. It never disturbs the IDE: nothing here throws, and
 * files are written on a thread of their own.
 */
final class Pal {
  private static final String VERSION = "0.1.0";
  private static final String INSTALLATION_ID = "com.vantrel.pal.installationId";
  /** The pet calls an instance stale after 75 seconds without one. */
  private static final int HEARTBEAT_SECONDS = 30;

  private static final int PATIENCE_AT_END_SECONDS = 1;

  private static Pal instance;

  private final Outbox outbox = Outbox.ofUser();
  private final String installationId = orElse(Pal::readInstallationId, Ids.next());
  private final String hostVersion = orElse(Pal::readHostVersion, "unknown");
  private final String instanceId = Ids.next();
  private final String runtimeSession = Ids.next();
  private final ScheduledExecutorService writer =
      Executors.newSingleThreadScheduledExecutor(
          task -> {
            Thread thread = new Thread(task, "Vantrel Pal");
            thread.setDaemon(true);
            return thread;
          });
  private long sequence;

  private Pal() {
    report("runtime.connected", runtimeSession);
    writer.scheduleWithFixedDelay(
        () -> report("runtime.heartbeat", runtimeSession), HEARTBEAT_SECONDS, HEARTBEAT_SECONDS, TimeUnit.SECONDS);
  }

  /** The first call creates the instance, which reports that the IDE runs. */
  static void hears(Consumer<Pal> news) {
    try {
      news.accept(get());
    } catch (Throwable error) {
      // An IDE whose interface differs from what we know costs an event, nothing else.
    }
  }

  private static synchronized Pal get() {
    if (instance == null) instance = new Pal();
    return instance;
  }

  /** Events are numbered and written in their order. */
  synchronized void report(String type, String session) {
    if (writer.isShutdown()) return;
    String id = Ids.next();
    String event = describe(id, type, session, ++sequence);
    String name = (type.equals("runtime.heartbeat") ? "heartbeat-" : "event-") + id + ".json";
    writer.execute(
        () -> {
          try {
            outbox.publish(name, event);
          } catch (Throwable error) {
            // The pet misses an event.
          }
        });
  }

  /** Waits a moment, so that the last event is written before the IDE ends. */
  void close() {
    report("runtime.disconnected", runtimeSession);
    writer.shutdown();
    try {
      writer.awaitTermination(PATIENCE_AT_END_SECONDS, TimeUnit.SECONDS);
    } catch (InterruptedException error) {
      Thread.currentThread().interrupt();
    }
  }

  /** No text needs escaping: all are ours or cleaned. */
  private String describe(String id, String type, String session, long number) {
    return """
        {"schemaVersion":1,"eventId":"%s","semanticKey":"%s",\
        "source":{"application":"jetbrains","extensionVersion":"%s","hostVersion":"%s",\
        "installationId":"%s","instanceId":"%s"},\
        "session":{"sessionId":"%s"},"sequence":%s,"occurredAt":"%s","type":"%s","outcome":%s}
        """
        .formatted(
            id,
            Ids.next(),
            VERSION,
            hostVersion,
            installationId,
            instanceId,
            session,
            number,
            Instant.now().truncatedTo(ChronoUnit.MILLIS),
            type,
            outcome(type));
  }

  private static String outcome(String type) {
    String ending = type.substring(type.lastIndexOf('.') + 1);
    return switch (ending) {
      case "succeeded", "failed", "cancelled" -> '"' + ending + '"';
      default -> "null";
    };
  }

  /** Stays the same over updates of the plugin. */
  private static String readInstallationId() {
    PropertiesComponent settings = PropertiesComponent.getInstance();
    String known = settings.getValue(INSTALLATION_ID);
    if (known != null && known.matches("[0-9a-f]{32}")) return known;
    String id = Ids.next();
    settings.setValue(INSTALLATION_ID, id);
    return id;
  }

  private static String readHostVersion() {
    String version = ApplicationInfo.getInstance().getFullVersion().replaceAll("[^\\w .+-]", "");
    return version.isBlank() ? "unknown" : version.substring(0, Math.min(version.length(), 80));
  }

  private static String orElse(Supplier<String> read, String otherwise) {
    try {
      return read.get();
    } catch (Throwable error) {
      return otherwise;
    }
  }
}
