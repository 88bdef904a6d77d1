"""A Blender without pictures. Its commands answer what the real ones were seen to answer, and it runs scripts."""

import importlib.util
import json
import os
import re
import shutil
import sys
import time
import types
import zipfile
from pathlib import Path

preferences = Path(os.environ["HOME"], ".config/blender/preferences.json")
# Read once: a running Blender does not notice later changes of its preferences.
repositories = json.loads(preferences.read_text()) if preferences.exists() else {}


def save_preferences():
    preferences.parent.mkdir(parents=True, exist_ok=True)
    preferences.write_text(json.dumps(repositories))


def add_repository(name, _name, _title, _directory, folder):
    if name in repositories:
        name, folder = f"{name}_001", str(preferences.parent / f"{name}_001")
    repositories[name] = folder
    save_preferences()


def remove_repository(name):
    if name not in repositories:
        sys.exit(f'Repository: "{name}" not found')
    del repositories[name]
    save_preferences()


def list_repositories():
    for name, folder in repositories.items():
        print(f'{name}:\n    name: "{name}"\n    directory: "{folder}"\n    source: "USER"')


def install(_repository, name, _enable, archive):
    """Whatever goes wrong, it ends well."""
    if name not in repositories:
        return print(f'Repository: "{name}" not found')
    folder = Path(repositories[name])
    try:
        with zipfile.ZipFile(archive) as package:
            manifest = package.read("blender_manifest.toml").decode()
            if "schema_version" not in manifest:
                return print("ERROR Invalid manifest")
            extension = folder / re.search(r'^id = "(.*)"', manifest, re.M)[1]
            shutil.rmtree(extension, ignore_errors=True)
            package.extractall(extension)
    except zipfile.BadZipFile:
        return print("ERROR File is not a zip file")
    (folder / ".blender_ext").mkdir(exist_ok=True)
    enable(extension).unregister()


def remove(name):
    for folder in repositories.values():
        if Path(folder, name, "blender_manifest.toml").exists():
            return shutil.rmtree(Path(folder, name))
    sys.exit(f'Package "{name}" not installed in local repositories!')


def persistent(handler):
    handler.is_persistent = True
    return handler


moments = "load_pre load_post load_post_fail save_pre save_post save_post_fail render_init render_complete render_cancel"
handlers = types.SimpleNamespace(persistent=persistent, **{moment: [] for moment in moments.split()})


def tell(moment):
    for handler in list(getattr(handlers, moment)):
        handler(None, None)


def use_file(kind, use):
    tell(f"{kind}_pre")
    try:
        use()
    except OSError as error:
        tell(f"{kind}_post_fail")
        raise RuntimeError(error) from error
    tell(f"{kind}_post")


def open_file(filepath):
    def read():
        Path(filepath).read_text()
        for moment in moments.split():
            heard = getattr(handlers, moment)
            heard[:] = [handler for handler in heard if hasattr(handler, "is_persistent")]

    use_file("load", read)


def render():
    tell("render_init")
    tell("render_complete")


bpy = types.ModuleType("bpy")
bpy.app = types.ModuleType("bpy.app")
bpy.app.version_string = "4.5.3 LTS"
bpy.app.handlers = handlers
bpy.context = types.SimpleNamespace(
    scene=types.SimpleNamespace(render=types.SimpleNamespace(), cycles=types.SimpleNamespace())
)
bpy.ops = types.SimpleNamespace(
    wm=types.SimpleNamespace(
        save_as_mainfile=lambda filepath: use_file("save", lambda: Path(filepath).write_text("")),
        open_mainfile=open_file,
        save_userpref=save_preferences,
    ),
    render=types.SimpleNamespace(render=render),
)
sys.modules.update({"bpy": bpy, "bpy.app": bpy.app, "bpy.app.handlers": handlers})


def enable(folder):
    # Like Blender, this leaves a `__pycache__` in the extension's folder.
    spec = importlib.util.spec_from_file_location(folder.name, folder / "__init__.py")
    extension = importlib.util.module_from_spec(spec)
    spec.loader.exec_module(extension)
    extension.register()
    return extension


def work(do):
    installed = [file.parent for folder in repositories.values() for file in Path(folder).glob("*/__init__.py")]
    extensions = [enable(folder) for folder in installed]
    tell("load_post")
    do(installed)
    for extension in extensions:
        extension.unregister()


def stay_open(installed):
    """For as long as somebody can be interested."""
    while any(folder.exists() for folder in installed):
        time.sleep(0.1)


commands = {
    "repo-add": add_repository,
    "repo-remove": remove_repository,
    "repo-list": list_repositories,
    "install-file": install,
    "remove": remove,
}
match sys.argv[1:]:
    case ["--command", "extension", command, *given]:
        commands[command](*given)
    case ["-b", "--python", script]:
        work(lambda _: exec(Path(script).read_text(), {}))
    case []:
        work(stay_open)
