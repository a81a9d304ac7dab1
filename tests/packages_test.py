"""Who lacks packages and cannot become root is told so in one line, and nothing else happens."""
import os
import pathlib
import shutil
import subprocess
import tempfile

root = pathlib.Path(__file__).resolve().parent.parent
with tempfile.TemporaryDirectory() as name:
    folder = pathlib.Path(name)
    folder.chmod(0o755)
    (folder / "tools").mkdir()
    for file in "run", "test", "tools/install-packages", "tools/packages.txt":
        shutil.copy(root / file, folder / file)
    for command in "bash", "dirname":  # no sudo, and nothing that knows of packages
        (folder / command).symlink_to(shutil.which(command))
    nobody = {"user": 65534, "group": 65534, "extra_groups": []} if os.getuid() == 0 else {}
    for start in "run", "test":
        told = subprocess.run([folder / start], env={"PATH": name, "HOME": name}, capture_output=True, text=True, **nobody)
        lines = told.stderr.splitlines()
        assert told.returncode and not told.stdout and len(lines) == 1 and " zlib1g-dev" in lines[0], told
