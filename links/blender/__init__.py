# SPDX-License-Identifier: GPL-3.0-or-later
"""Tells the pet that Blender renders, saves or loads, and how that ended, but nothing of the project."""

import json
import os
import queue
import re
import sys
import threading
import time
import tomllib
from contextlib import suppress
from datetime import datetime, timezone
from pathlib import Path
from secrets import token_hex

import bpy
from bpy.app.handlers import persistent

HEARTBEAT_SECONDS = 30
# No more events are written while so many wait, since the pet may be off for weeks.
WAITING_LIMIT = 200

OUTBOX_FILE = re.compile(r"(event|heartbeat)-[0-9a-f]{32}\.json")
OUTCOMES = ("succeeded", "failed", "cancelled")

# Blender's handlers, and the event that each reports.
MOMENTS = {
    "render_init": "render.started",
    "render_complete": "render.succeeded",
    "render_cancel": "render.cancelled",
    "save_pre": "save.started",
    "save_post": "save.succeeded",
    "save_post_fail": "save.failed",
    "load_pre": "load.started",
    "load_post": "load.succeeded",
    "load_post_fail": "load.failed",
}


def own_folder(variable, name):
    return Path(os.environ.get(variable) or Path.home() / ".vantrel-pal" / name)


class Reporter:
    """Writes on its own thread: Blender must not wait for the disk, and its timers stop while it renders."""

    def __init__(self, installation_id):
        manifest = tomllib.loads((Path(__file__).parent / "blender_manifest.toml").read_text("utf-8"))
        self.source = {
            "application": "blender",
            "extensionVersion": manifest["version"],
            "hostVersion": bpy.app.version_string[:80],
            "installationId": installation_id,
            "instanceId": token_hex(16),
        }
        self.outbox = own_folder("VANTREL_APPLICATION_RUNTIME_OUTBOX", "application-runtime-outbox")
        self.runtime_session = token_hex(16)
        self.sessions = {}
        self.sequence = 0
        self.waiting = queue.SimpleQueue()
        self.thread = threading.Thread(target=self.write_all, name="Vantrel Pal", daemon=True)
        self.thread.start()

    def hear(self, event_type):
        """Start and end share a session id. Blender's own start sends an end without a start, which is ignored."""
        kind, step = event_type.split(".")
        if step == "started":
            self.sessions[kind] = token_hex(16)
        session = self.sessions.get(kind) if step == "started" else self.sessions.pop(kind, None)
        if session:
            self.waiting.put((event_type, session, datetime.now(timezone.utc)))

    def end(self):
        self.waiting.put(None)
        self.thread.join(timeout=2)

    def write_all(self):
        self.publish("runtime.connected")
        next_heartbeat = time.monotonic() + HEARTBEAT_SECONDS
        while True:
            try:
                heard = self.waiting.get(timeout=max(0, next_heartbeat - time.monotonic()))
            except queue.Empty:
                heard = ("runtime.heartbeat",)
                next_heartbeat = time.monotonic() + HEARTBEAT_SECONDS
            if heard is None:
                break
            self.publish(*heard)
        self.publish("runtime.disconnected")

    def publish(self, event_type, session=None, moment=None):
        """Ignores errors: without a pet there is no outbox, and Blender must not be disturbed."""
        self.sequence += 1
        event_id = token_hex(16)
        outcome = event_type.split(".")[-1]
        event = {
            "schemaVersion": 1,
            "eventId": event_id,
            "semanticKey": token_hex(16),
            "source": self.source,
            "session": {"sessionId": session or self.runtime_session},
            "sequence": self.sequence,
            "occurredAt": (moment or datetime.now(timezone.utc)).strftime("%Y-%m-%dT%H:%M:%S.%fZ"),
            "type": event_type,
            "outcome": outcome if outcome in OUTCOMES else None,
        }
        temporary = self.outbox / f".vantrel-{event_id}.tmp"
        try:
            if sum(1 for name in os.listdir(self.outbox) if OUTBOX_FILE.fullmatch(name)) >= WAITING_LIMIT:
                return
            with open(os.open(temporary, os.O_WRONLY | os.O_CREAT | os.O_EXCL, 0o600), "w", encoding="utf-8") as file:
                json.dump(event, file)
                file.flush()
                os.fsync(file.fileno())
            os.replace(temporary, self.outbox / f"event-{event_id}.json")
        except OSError:
            with suppress(OSError):
                temporary.unlink()


def read_installation_id():
    """None if the pet is not installed, as on a computer to which Blender's settings were copied."""
    try:
        path = own_folder("VANTREL_BLENDER_INTEGRATION_DIR", "blender-integration-v1") / "installation-id"
        text = path.read_text("ascii").strip()
    except (OSError, ValueError):
        return None
    return text if re.fullmatch("[0-9a-f]{32}", text) else None


reporter = None


def handler(event_type):
    # Blender drops handlers that are not persistent when it loads a file.
    @persistent
    def hear(*_):
        if reporter:
            reporter.hear(event_type)

    return hear


HANDLERS = {name: handler(event_type) for name, event_type in MOMENTS.items()}


def register():
    global reporter
    installation_id = read_installation_id()
    # Blender also loads extensions when it runs a command, such as the one that installs this.
    if not installation_id or "--command" in sys.argv or "-c" in sys.argv:
        return
    reporter = Reporter(installation_id)
    for name, hear in HANDLERS.items():
        getattr(bpy.app.handlers, name).append(hear)


def unregister():
    global reporter
    if not reporter:
        return
    for name, hear in HANDLERS.items():
        getattr(bpy.app.handlers, name).remove(hear)
    reporter.end()
    reporter = None
